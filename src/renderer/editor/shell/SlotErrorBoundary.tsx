import { Component, type ReactNode } from 'react'

interface Props {
  name: string
  children: ReactNode
}

/**
 * Catches errors that a part of the editor throws while rendering, and hides only that part. Otherwise the whole editor
 * would disappear, including the canvas with the user's work.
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
