// A layer that can't be drawn must not take the window with it, and the work that is open under it. Most likely its
// script is gone, because the program was updated while it ran.

import { Component, type ReactNode } from 'react';

interface LayerGuardProps {
  children: ReactNode;
  onFail(): void;
}

export class LayerGuard extends Component<LayerGuardProps, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  override componentDidCatch() {
    this.props.onFail();
  }

  override render() {
    return !this.state.failed && this.props.children;
  }
}
