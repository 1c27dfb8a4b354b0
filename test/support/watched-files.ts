import path from 'node:path';
import { diskFiles, type Files } from '../../src/main/kit/files.ts';
import { codedError } from '../../src/shared/errors.ts';

/** One call to the file system. `to` is the second path of a rename, link or copy. */
export interface FileCall {
  name: string;
  file: string;
  to: string;
  writes: boolean;
}

/** Runs before each call; it may wait, change the disk, or throw in the call's place. */
export type FileWatcher = (call: FileCall) => unknown;

const WRITING = ['rename', 'link', 'unlink', 'rm', 'writeFile', 'copyFile'];
const TWO_PATHS = ['rename', 'link', 'copyFile'];

export function watchedFiles(watcher: FileWatcher): Files {
  return new Proxy(diskFiles, {
    get(files, name) {
      const member: unknown = Reflect.get(files, name);
      if (typeof member !== 'function' || typeof name !== 'string') return member;
      return async (...args: unknown[]) => {
        const writes = WRITING.includes(name) || (name === 'open' && args[1] === 'w');
        await watcher({ name, file: String(args[0]), to: TWO_PATHS.includes(name) ? String(args[1]) : '', writes });
        return member(...args);
      };
    },
  });
}

/** An error as the system raises it, with its code and a path in the message. */
export function systemError(code: string, file = path.resolve('somewhere')): Error {
  return codedError(code, `${code}: the system refused '${file}'`);
}

/** A watcher under which the chosen calls fail. */
export function failWith(code: string, when: (call: FileCall) => boolean): FileWatcher {
  return (call) => {
    if (when(call)) throw systemError(code, call.file);
  };
}
