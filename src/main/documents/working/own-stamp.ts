// When this program stamps a package itself, its open working copy is brought level,
// or the next autosave would take the stamp for another computer's change. The caller holds the lineage's lock.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { integerOrNull, textOrNull } from '../../../shared/plain.ts';
import { statSignature } from '../../storage/cloud/package-integrity.ts';
import { classifySave, maySealOver } from '../saving/verdict.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';
import { baselineFor, readBaseline, sessionOf, writeBaseline } from './baseline.ts';
import type { WorkingFolders } from './working-folders.ts';
import { workingManifestIn, writeWorkingManifest } from './working-manifest.ts';

interface OwnStamp {
  token: string;
  pkg: string;
  /** Answers whether it wrote. */
  stamp(): Promise<boolean>;
  /** The fields that the stamp changes and the working copy must take over. */
  carryFields: readonly string[];
}

export function createOwnStamps(around: DocumentsSurroundings, folders: WorkingFolders) {
  const { packages, files } = around;

  async function carry(wd: string, pkg: string, fieldsFrom: (stamped: StoredManifest) => StoredManifest) {
    try {
      const signature = await statSignature(pkg);
      const [stamped, working] = await Promise.all([packages.readManifest(pkg), workingManifestIn(wd, files)]);
      const baseline = await readBaseline(wd, files);
      if (!stamped || !working || (stamped.id && working.doc.id && stamped.id !== working.doc.id)) return false;
      // A stamp leaves this time alone: another one is a colleague's save that arrived just before it.
      if (baseline && baseline.updatedAt !== textOrNull(stamped.updated_at)) return false;
      const manifest_rev = integerOrNull(stamped.manifest_rev) ?? working.doc.manifest_rev;
      const doc = { ...working.doc, ...fieldsFrom(stamped), manifest_rev };
      await writeWorkingManifest(wd, { slug: working.slug, doc }, around);
      return await writeBaseline(wd, { ...baselineFor(pkg, signature, stamped), ...sessionOf(baseline) }, around);
    } catch {
      return false;
    }
  }

  async function isInStep(wd: string, pkgPath: string): Promise<boolean> {
    const baseline = await readBaseline(wd, files).catch(() => null);
    const signature = await statSignature(pkgPath);
    return maySealOver(await classifySave({ baseline, signature, pkgPath, readManifest: packages.readManifest }));
  }

  function stampKeepingWorkingCopy({ token, pkg, stamp, carryFields }: OwnStamp) {
    const wd = folders.of(token);
    const carried = (stamped: StoredManifest) => Object.fromEntries(carryFields.map((key) => [key, stamped[key]]));
    return folders.locks.run(token, async () => {
      const inStep = await isInStep(wd, pkg);
      const wrote = await stamp();
      return { wrote, carried: wrote && inStep && (await carry(wd, pkg, carried)) };
    });
  }

  /** After a version commit that stamped the package and then failed. */
  function refreshAfterOwnStamp(token: string, pkg: string): Promise<boolean> {
    const parentOf = (stamped: StoredManifest) => ({ parent_version_id: stamped.parent_version_id ?? null });
    return folders.locks.run(token, () => carry(folders.of(token), pkg, parentOf));
  }

  return { stampKeepingWorkingCopy, refreshAfterOwnStamp };
}
