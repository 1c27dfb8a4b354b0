// The libraries or folders among which a banner lets the user choose.

import { Button } from '../../../ui/Button.tsx';
import './BannerChoices.css';

interface BannerChoice {
  label: string;
  /**
   * Part of the React key as well, so two choices may share a label as long as their notes differ.
   */
  note?: string;
  choose(): void;
}

/**
 * The caller owns the busy state: disabled blocks all the choices together while one is being
 * carried out.
 */
export function BannerChoices({ choices, disabled }: { choices: readonly BannerChoice[]; disabled: boolean }) {
  return (
    <div className="banner-choices">
      {choices.map(({ label, note, choose }) => (
        <Button key={`${label} ${note}`} disabled={disabled} title={label} onClick={choose}>
          <span className="cut">{label}</span> {note && <small className="faint">{note}</small>}
        </Button>
      ))}
    </div>
  );
}
