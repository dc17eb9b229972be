import { usePlatform } from '../platform';
import { webPlatform } from '../platform/web';
import { start } from './start';

// The start document tells the host of a script that can't be read. This one can, and has a log of its own.
window.onerror = null;

// The start document never scrolls.
document.addEventListener('touchmove', (event) => event.preventDefault(), { passive: false });

usePlatform(webPlatform());
start();
