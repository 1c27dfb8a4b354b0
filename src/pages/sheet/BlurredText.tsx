// SOP text as it is shown everywhere: a hidden word is a pill, never its raw characters.

import { Shield } from 'lucide-react';
import { hasBlurredText, splitBlurredText } from '../../shared/blurred-runs.ts';
import { Icon } from '../ui/Icon.tsx';
import './BlurredText.css';

export function BlurredText({ text }: { text: string }) {
  if (!hasBlurredText(text)) return text;
  return splitBlurredText(text).map((run, index) => (run.blurred ? <BlurPill key={index} /> : run.text));
}

export function BlurPill() {
  return (
    <span className="blur-pill" role="img" aria-label="Blurred word">
      <Icon of={Shield} size={10} stroke={1.2} />
      <span aria-hidden="true">•••••</span>
    </span>
  );
}
