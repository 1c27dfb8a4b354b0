// The way to where organisations are founded and managed, which is not in this program.

import { ExternalLink } from 'lucide-react';
import { ORG_PAGE } from '../../../../shared/account-rules.ts';
import type { OrgEntry } from '../../../../shared/requests/organisations.ts';
import { useApp } from '../../../commands/context.ts';
import { onWebsite } from '../../../rules/website.ts';
import { Button } from '../../../ui/Button.tsx';
import { Row } from '../Rows.tsx';

/** Without a web site of the maker's, the main process opens the service's own page. */

export function TeamRow({ orgs }: { orgs: readonly OrgEntry[] }) {
  const { bridge, toast } = useApp();
  const managesTeam = orgs.some(({ personal, role }) => !personal && role !== 'member');

  async function open() {
    const reply = await bridge.openExternal(onWebsite(ORG_PAGE)).catch(() => null);
    if (!reply?.ok) toast('Couldn’t open your browser. The guide docs/teams.md says how a team is managed.', 6000);
  }

  return (
    <Row>
      <Button icon={ExternalLink} onClick={open}>
        {managesTeam ? 'Manage your team' : 'Create an organization'}
      </Button>
    </Row>
  );
}
