// The workshop's own process.

import type { HelperPort } from '../../../desktop/desktop.ts';
import { errorMessage } from '../../../shared/errors.ts';
import { fieldsOf, listOf, textOr } from '../../../shared/plain.ts';
import { JOBS } from './jobs.ts';

export function serve(port: HelperPort): void {
  port.onMessage(async (order) => {
    const { id, name, args } = fieldsOf(order);
    try {
      // Reflect.get gives undefined for a name that JOBS does not have, and calling that throws
      // inside the try, so such an order still gets an answer under its id.
      port.post({ id, bytes: await Reflect.get(JOBS, textOr(name))(...listOf(args)) });
    } catch (error) {
      port.post({ id, error: errorMessage(error) });
    }
  });
}
