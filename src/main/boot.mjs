// Where the program begins. It is JavaScript so that the cache is on before the first TypeScript file: with every file
// found there, Node need not load its type stripper, which takes as long as all else before the browser is started.

import { enableCompileCache, flushCompileCache } from 'node:module';
import path from 'node:path';

// The cache holds code, so it lies beside the code and not in the temp folder that other users can write to.
enableCompileCache(path.join(import.meta.dirname, '..', '..', 'node_modules', '.cache', 'compiled'));
await import('./entry.ts');
flushCompileCache();
