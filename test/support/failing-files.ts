import { diskFiles, type Files } from '../../src/main/kit/files.ts';
import { codedError } from '../../src/shared/errors.ts';

/** The real disk, but one operation fails with `code`, for good or the first `times` times. */
export function filesFailing(operation: 'rename' | 'link' | 'unlink' | 'open', code: string, times = Infinity): Files {
  let left = times;
  return {
    ...diskFiles,
    [operation]: (...args: unknown[]) =>
      left-- > 0 ? Promise.reject(codedError(code, code)) : Reflect.apply(diskFiles[operation], diskFiles, args),
  };
}
