import { usePlatform } from '../platform';
import { webPlatform } from '../platform/web';
import { start } from './start';

// The start document never scrolls.
document.addEventListener('touchmove', (event) => event.preventDefault(), { passive: false });

usePlatform(webPlatform());
start();
