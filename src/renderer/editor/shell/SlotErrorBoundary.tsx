import { Component, type ReactNode } from 'react'

interface Props {
  name: string
  children: ReactNode
}

/**
 * Hides a part of the editor that throws an error while rendering. Otherwise the error would remove the whole editor,
 * with the user's work on the canvas.
 */
export class SlotErrorBoundary extends Component<Props, { failed: boolean }> {
  override state = { failed: false }

  static getDerivedStateFromError() {
    return { failed: true }
  }

  override componentDidCatch(error: unknown) {
    console.error(`editor: ${this.props.name} failed`, error)
  }

  override render() {
    return this.state.failed ? null : this.props.children
  }
}
