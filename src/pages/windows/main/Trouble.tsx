import { CircleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { Icon } from '../../ui/Icon.tsx';
import './Trouble.css';

/** Stands in the middle of the desk in place of what could not be shown. Its child is the way on. */
export function Trouble({ title, text, children }: { title: string; text: string; children: ReactNode }) {
  return (
    <div className="trouble">
      <Icon of={CircleAlert} size={28} stroke={1.6} />
      <h1>{title}</h1>
      <p className="muted">{text}</p>
      {children}
    </div>
  );
}
