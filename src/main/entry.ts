// What `npm start` runs.

import { main } from './main.ts';
import { thisComputer } from './this-computer.ts';

const { desktop, run } = thisComputer();
await main(desktop, run);
