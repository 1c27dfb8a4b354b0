import type { ReactNode } from 'react';
import { Icon, type IconShape } from './Icon.tsx';
import './Banner.css';

interface BannerProps {
  icon: IconShape;
  /** Colours the icon, and nothing else. */
  tone?: 'warn' | 'danger';
  /** The first sentence, in bold. */
  title: ReactNode;
  /** The second sentence. */
  children?: ReactNode;
  actions?: ReactNode;
}

/** A notice across the top of the content. */
export function Banner({ icon, tone, title, children, actions }: BannerProps) {
  return (
    <div className="banner" role="status">
      <Icon of={icon} className={tone && `banner-${tone}`} />
      <div className="grow">
        <b>{title}</b>
        {children && <div className="muted">{children}</div>}
      </div>
      {actions && <div className="banner-actions">{actions}</div>}
    </div>
  );
}
