import { Component, type ReactNode } from 'react'

interface Props {
  name: string
  children: ReactNode
}

/** A panel that fails takes itself away, not the canvas with the user's work. */
export class PartBoundary extends Component<Props, { failed: boolean }> {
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
