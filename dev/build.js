// Makes the script that the app carries. Nothing else writes into web/.
import { buildWeb } from './bundle.js';

await buildWeb('web');
