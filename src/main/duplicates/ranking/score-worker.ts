// The thread in which all pairs are compared.

import { parentPort } from 'node:worker_threads';
import { createScoreTable, type ScoreQuestion } from './score-table.ts';

const pairsOf = createScoreTable();

parentPort?.on('message', (question: ScoreQuestion) => parentPort?.postMessage(pairsOf(question)));
