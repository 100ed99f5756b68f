import { type ReactNode, useState } from 'react'
import { FloatingPanel } from '../../../design/index.ts'
import './canvas-windows.css'

interface SettingsWindowProps {
  title: string
  width: number
  onClose: () => void
  children: ReactNode
}

/**
 * A floating window for a few settings. It opens in the middle of the app window, a third of the way down, and stays
 * there when the app window is resized.
 */
export function SettingsWindow({ title, width, onClose, children }: SettingsWindowProps) {
  const [anchor] = useState(() => new DOMRect(window.innerWidth / 2 - width / 2, window.innerHeight / 3))
  return (
    <FloatingPanel
      title={title}
      anchor={anchor}
      placement="bottom-start"
      gap={0}
      width={width}
      onClose={onClose}
    >
      <div className="small-window">{children}</div>
    </FloatingPanel>
  )
}
