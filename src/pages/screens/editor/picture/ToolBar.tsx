// The picture editor's first bar: the tools, turning, its own Undo, and the two ways out.

import { Redo2, RotateCw, Undo2 } from 'lucide-react';
import type { ReactNode } from 'react';
import { useApp } from '../../../commands/context.ts';
import { isReadingBlurs } from '../../../rules/blur/view.ts';
import { useStore } from '../../../state/store.ts';
import { Button, IconButton } from '../../../ui/Button.tsx';
import { REDO_KEYS, UNDO_KEYS } from '../../../ui/keys.ts';
import { ANNOTATION_TOOLS, TOOL_GROUPS } from '../marks/tools.ts';
import { canUndo, switchTool } from './picture-edit.ts';
import type { PictureSession } from './picture-session.ts';

const GROUPS = TOOL_GROUPS.map((ids) => ANNOTATION_TOOLS.filter(({ id }) => ids.includes(id)));

interface ToolBarProps {
  session: PictureSession;
  /** Null until the picture has loaded. */
  onRotate: (() => void) | null;
  onCancel(): void;
  onDone(): void;
  /** Only the turn of the picture is still awaited. */
  isLeaving: boolean;
  /** Gives the picture the focus, for whoever works without a pointer. */
  toPicture(): void;
}

export function ToolBar({ session, onRotate, onCancel, onDone, isLeaving, toPicture }: ToolBarProps) {
  const edit = useStore(session, (state) => state.edit);
  const turning = useStore(session, (state) => state.turning);
  const isReading = useStore(
    useApp().stores.blurs.sop,
    ({ view, coming }) => isReadingBlurs(view) || coming.length > 0,
  );
  return (
    <div className="picture-bar">
      <h3>Edit</h3>
      {GROUPS.map((tools) => (
        <Group key={tools[0]?.id} label={tools.length === 1 ? tools[0]?.label : 'Mark type'}>
          {tools.map(({ id, label, title }) => (
            <Button
              key={id}
              kind="quiet"
              title={title}
              aria-pressed={id === edit.tool}
              // Pressed once more with a key, a tool leads on to the picture.
              onClick={({ detail }) =>
                id === edit.tool && detail === 0 ? toPicture() : session.change((now) => switchTool(now, id))
              }
            >
              {label}
            </Button>
          ))}
        </Group>
      ))}
      <Group label="Rotate">
        <Button
          kind="quiet"
          icon={RotateCw}
          title={isReading ? 'Still reading the steps for your blurs' : 'Rotate a quarter turn clockwise'}
          disabled={!onRotate || isReading}
          // Not disabled meanwhile: the keyboard would lose its place before the next turn.
          aria-disabled={turning || undefined}
          onClick={onRotate ?? undefined}
        >
          Rotate
        </Button>
      </Group>
      <Group label="History">
        <IconButton
          icon={Undo2}
          label="Undo"
          title={`Undo (${UNDO_KEYS})`}
          disabled={!canUndo(edit)}
          onClick={() => session.travel('undo')}
        />
        <IconButton
          icon={Redo2}
          label="Redo"
          title={`Redo (${REDO_KEYS})`}
          disabled={edit.redo.length === 0}
          onClick={() => session.travel('redo')}
        />
      </Group>
      <div className="picture-bar-end">
        <Button onClick={onCancel}>Cancel</Button>
        <Button kind="ink" busy={isLeaving && 'Turning…'} onClick={onDone}>
          Done
        </Button>
      </div>
    </div>
  );
}

export function Group({
  label,
  className = 'picture-group',
  children,
}: {
  label: string | undefined;
  className?: string;
  children: ReactNode;
}) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: buttons, not fields of a form
    <div className={className} role="group" aria-label={label}>
      {children}
    </div>
  );
}
