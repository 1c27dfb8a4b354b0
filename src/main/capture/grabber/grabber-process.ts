// The script of the process that reads the screen. A fault in a native library, or a server that does not answer,
// costs this process and one screenshot.

import type { HelperPort } from '../../../desktop/desktop.ts';
import { errorMessage } from '../../../shared/errors.ts';
import { fieldsOf, listOf, textOr } from '../../../shared/plain.ts';
import { loadSharp } from '../../pictures/load-sharp.ts';
import { createCommands } from './commands.ts';
import type { ScreenSource } from './screen-source.ts';

async function openSource(): Promise<ScreenSource> {
  if (process.platform === 'linux') return (await import('./x11-source.ts')).openX11Source();
  const [{ macSource, windowsSource }, library] = await Promise.all([
    import('./native-source.ts'),
    import('node-screenshots'),
  ]);
  return process.platform === 'darwin' ? macSource(library) : windowsSource(library);
}

export async function serve(port: HelperPort): Promise<void> {
  const [source] = await Promise.all([openSource(), loadSharp()]);
  const commands = createCommands(source);
  port.onMessage(async (message) => {
    const { name, args } = fieldsOf(message);
    try {
      port.post({ answer: await Reflect.get(commands, textOr(name))(...listOf(args)) });
    } catch (error) {
      port.post({ error: errorMessage(error) });
    }
  });
  port.post({ answer: 'ready' });
}
