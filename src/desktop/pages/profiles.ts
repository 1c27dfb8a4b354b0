// The profiles of a run, and what the declared schemes may do in all of them.

import type { Profile, Profiles, SchemeGrant, Schemes } from '../desktop.ts';
import { createProfile, type ProfileDeps, type ProfileHost } from './profile.ts';

export interface ProfilesHost extends Profiles, Schemes {
  readonly standard: ProfileHost;
  /** The runtime's side of a profile; the standard one when none is named. */
  hostOf(profile: Profile | undefined): ProfileHost;
  close(): void;
}

export function createProfiles(deps: Omit<ProfileDeps, 'grantOf'>): ProfilesHost {
  let grants: SchemeGrant[] | undefined;
  const grantOf = (scheme: string) => grants?.find((grant) => grant.name === scheme);
  const standard = createProfile({ ...deps, grantOf });
  const temporaries = new Map<string, ProfileHost>();

  return {
    standard,
    declare(declared) {
      grants ??= declared;
    },
    temporary(name) {
      const profile = temporaries.get(name) ?? createProfile({ ...deps, grantOf });
      temporaries.set(name, profile);
      return profile;
    },
    hostOf: (profile) => temporaries.values().find((host) => host === profile) ?? standard,
    close() {
      for (const profile of [standard, ...temporaries.values()]) profile.close();
    },
  };
}
