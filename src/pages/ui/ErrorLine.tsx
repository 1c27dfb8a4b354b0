import { CircleAlert } from 'lucide-react';
import { Icon } from './Icon.tsx';
import './ErrorLine.css';

/** The sentence beside what failed; nothing while there is none. */
export function ErrorLine({ error, id }: { error?: string | null; id?: string }) {
  if (!error) return null;
  return (
    <p className="error-line" role="alert" id={id}>
      <Icon of={CircleAlert} size={14} />
      {error}
    </p>
  );
}
