import { usePlatform } from '../platform';
import { webPlatform } from '../platform/web';
import { start } from './start';

// The start document's handler tells the host that the script can't be read. This script runs, and logs its errors itself.
window.onerror = null;

// The start document never scrolls.
document.addEventListener('touchmove', (event) => event.preventDefault(), { passive: false });

usePlatform(webPlatform());
start();
