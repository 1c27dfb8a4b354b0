// The way to where organisations are founded and managed, which is not in this program.

import { ExternalLink } from 'lucide-react';
import { ORG_PAGE } from '../../../../shared/account-rules.ts';
import type { OrgEntry } from '../../../../shared/requests/organisations.ts';
import { useApp } from '../../../commands/context.ts';
import { openOutside } from '../../../commands/outside.ts';
import { onWebsite } from '../../../rules/website.ts';
import { Button } from '../../../ui/Button.tsx';
import { Row } from '../Rows.tsx';

const NOT_OPENED = 'Couldn’t open your browser. The guide docs/teams.md says how a team is managed.';

/** Without a web site of the maker's, the main process opens the service's own page. */
export function TeamRow({ orgs }: { orgs: readonly OrgEntry[] }) {
  const app = useApp();
  const managesTeam = orgs.some(({ personal, role }) => !personal && role !== 'member');
  return (
    <Row>
      <Button icon={ExternalLink} onClick={() => openOutside(app, onWebsite(ORG_PAGE), NOT_OPENED)}>
        {managesTeam ? 'Manage your team' : 'Create an organization'}
      </Button>
    </Row>
  );
}
