// One of a few large choices. A radio button underneath, so the arrow keys move the choice.

import { Check } from 'lucide-react';
import type { ReactNode } from 'react';
import { Icon } from '../../ui/Icon.tsx';
import './ChoiceCard.css';

interface ChoiceCardProps {
  /** The same for all cards of one choice. */
  group: string;
  picture: ReactNode;
  name: string;
  description: string;
  chosen: boolean;
  disabled?: boolean;
  onChoose(): void;
}

export function ChoiceCard({ group, picture, name, description, chosen, disabled, onChoose }: ChoiceCardProps) {
  return (
    <label className="choice-card">
      <input
        type="radio"
        name={group}
        aria-label={name}
        aria-description={description}
        checked={chosen}
        disabled={disabled}
        onChange={onChoose}
        onKeyDown={({ key }) => key === 'Enter' && onChoose()}
      />
      {picture}
      <span className="choice-card-text">
        <b>{name}</b>
        {description}
      </span>
      <span className="choice-card-mark">{chosen && <Icon of={Check} size={12} stroke={2} />}</span>
    </label>
  );
}
