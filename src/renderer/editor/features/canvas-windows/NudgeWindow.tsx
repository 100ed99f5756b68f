/*
 * Shows a floating panel with fields for the small and big nudge amounts. The panel is anchored to
 * a point computed when it first renders, and each edit goes straight to the nudge setting, so
 * closing saves nothing.
 */
import { useState } from 'react'
import { FloatingPanel, NumericInput, size, useT } from '../../../design/index.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { DEFAULT_NUDGE, setNudge } from '../canvas-tools/nudge.ts'
import './canvas-windows.css'

/**
 * The labels are also translation keys. A value below `min` is raised to it, so -5 becomes 0.01.
 */
const NUDGE_FIELDS = [
  { key: 'small', label: 'Small nudge', min: 0.01 },
  { key: 'big', label: 'Big nudge', min: 0.01 },
] as const

/** Where a small window opens: in the middle, a third down. It stays there while the window is resized. */
export const usePlace = (width: number) =>
  useState(() => new DOMRect(window.innerWidth / 2 - width / 2, window.innerHeight / 3))[0]

export function NudgeWindow() {
  const t = useT()
  const ed = useEditor()
  // A change spreads this object and replaces one amount, so the other one is kept.
  const nudge = useUi((ui) => ui.nudge ?? DEFAULT_NUDGE)
  const width = size['nudge-window']
  // The anchor is a point without a size. For a width of 200 in a 1200 × 900 app window, it is at
  // (500, 300).
  const anchor = usePlace(width)
  // Hides the panel through its flag and gives the focus back to the canvas.
  const close = () => {
    ed.ui.set({ nudgeDialog: false })
    ed.focusCanvas()
  }
  return (
    <FloatingPanel
      title={t('Nudge amount')}
      anchor={anchor}
      placement="bottom-start"
      gap={0}
      width={width}
      onClose={close}
    >
      <div className="small-window">
        {NUDGE_FIELDS.map(({ key, label, min }) => (
          <div key={key} className="small-window-row">
            <span>{t(label)}</span>
            <NumericInput
              label={t(label)}
              value={nudge[key]}
              min={min}
              scrub={false}
              onChange={(value) => setNudge(ed, { ...nudge, [key]: Math.max(min, value) })}
              onExit={(exit) => exit === 'enter' && close()}
            />
          </div>
        ))}
      </div>
    </FloatingPanel>
  )
}
