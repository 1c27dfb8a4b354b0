// A screen that fails to draw must not take the window with it: the stores still hold the user's work,
// and leaving the usual way saves it.

import { Component, type ReactNode } from 'react';
import { Button } from '../../ui/Button.tsx';
import { Trouble } from './Trouble.tsx';

interface ScreenGuardProps {
  children: ReactNode;
  onLeave(): Promise<unknown>;
}

export class ScreenGuard extends Component<ScreenGuardProps, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  async leave() {
    await this.props.onLeave();
    this.setState({ failed: false });
  }

  override render() {
    if (!this.state.failed) return this.props.children;
    return (
      <Trouble title="Ostrel couldn’t show this" text="Your library is as it was.">
        <Button kind="ink" size="large" onClick={() => this.leave()}>
          Back to your library
        </Button>
      </Trouble>
    );
  }
}
