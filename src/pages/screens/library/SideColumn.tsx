// The library's left column: New, the folders and favorites, and where the library lies.

import { ChevronRight, FileText, Star } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { Favorite } from '../../../shared/requests/shell.ts';
import { folderPathLabel } from '../../rules/folders.ts';
import { Button } from '../../ui/Button.tsx';
import { Icon, ProcessIcon } from '../../ui/Icon.tsx';
import { NewVideoButton } from './NewVideoButton.tsx';
import type { MenuOpener } from './use-context-menu.tsx';
import './SideColumn.css';

interface SideColumnProps {
  rootName: string;
  /**
   * Undefined hides the whole New group, so the Process and video buttons go with it, although
   * onNewProcess must still be passed.
   */
  onNewSop: (() => void) | undefined;
  onNewProcess(): void;
  children: ReactNode;
}

/**
 * Only the middle part takes the caller's children; the New buttons and the location line frame
 * it. The root name is repeated as a title, so it can be read in full where the line cuts it.
 */
export function SideColumn({ rootName, onNewSop, onNewProcess, children }: SideColumnProps) {
  return (
    <aside className="library-side" aria-label="Library">
      {onNewSop && (
        <div className="library-new">
          <div className="library-side-head">New</div>
          <Button kind="ink" size="large" icon={FileText} aria-label="New SOP" onClick={() => onNewSop()}>
            SOP
          </Button>
          <Button size="large" icon={ProcessIcon} aria-label="New Process" onClick={() => onNewProcess()}>
            Process
          </Button>
          <NewVideoButton />
        </div>
      )}
      <div className="library-side-scroller">{children}</div>
      <div className="library-location">
        Library location
        <b className="cut" title={rootName}>
          {rootName}
        </b>
      </div>
    </aside>
  );
}

interface FavoritesProps {
  favorites: readonly Favorite[];
  rootName: string;
  /**
   * Compared with each favorite's rel by strict equality, so standing in a subfolder of a favorite
   * marks nothing.
   */
  currentRel: string;
  /**
   * Called for each favorite on every render while the list is open. The result is spread onto the
   * button last, so a prop in it replaces one of the same name set before it.
   */
  menuOn(favorite: Favorite): ReturnType<MenuOpener>;
  onShow(rel: string): void;
}

/**
 * The count stays visible while the list is folded; the hint needs it both open and empty. The rel
 * serves as the React key, so it must be unique among the favorites, while names may repeat.
 */
export function Favorites({ favorites, rootName, currentRel, menuOn, onShow }: FavoritesProps) {
  // Held here only, so a remount unfolds the list again.
  const [isOpen, setIsOpen] = useState(true);
  return (
    <nav className="library-favorites" aria-label="Favorites">
      <button type="button" className="library-side-head" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
        <Icon of={ChevronRight} size={12} />
        Favorites <span className="figure">{favorites.length}</span>
      </button>
      {isOpen && favorites.length === 0 && <p className="library-side-hint">Right-click a folder to favorite it.</p>}
      {isOpen &&
        favorites.map((favorite) => (
          <button
            key={favorite.rel}
            type="button"
            className="library-node"
            title={folderPathLabel(rootName, favorite.rel)}
            aria-current={favorite.rel === currentRel ? 'location' : undefined}
            onClick={() => onShow(favorite.rel)}
            {...menuOn(favorite)}
          >
            <Icon of={Star} size={13} filled />
            <span className="cut">{favorite.name}</span>
          </button>
        ))}
    </nav>
  );
}
