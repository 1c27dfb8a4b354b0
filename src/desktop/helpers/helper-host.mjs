// Where a helper process begins: it hands the script its port, and ends when the program does.
// It is JavaScript so that the compile cache is on before the first TypeScript file.

import { enableCompileCache, flushCompileCache } from 'node:module';
import path from 'node:path';
import { pathToFileURL } from 'node:url';

enableCompileCache(path.join(import.meta.dirname, '..', '..', '..', 'node_modules', '.cache', 'compiled'));
const [script, name] = process.argv.slice(2);
process.title = name;
// An orderly exit would wait for threads and native calls, which may be the very thing that hangs.
process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'));

const { serve } = await import(pathToFileURL(script).href);
flushCompileCache();
await serve({
  post: (message) => void process.send(message ?? null, () => {}),
  onMessage(run) {
    const hear = ({ message }) => run(message);
    process.on('message', hear);
    return () => void process.off('message', hear);
  },
});
