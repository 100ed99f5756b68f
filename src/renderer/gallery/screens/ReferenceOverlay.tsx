/*
 * Lays a picture chosen by the user over the screen passed as `children`, and lets the user shift,
 * scale and fade it. The settings are kept on the device under a key for each screen, whereas the
 * picture is a temporary object URL that has to be chosen again after a reload. Arrow keys work
 * only while a picture is present.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { Button, Checkbox, NumericInput } from '../../design/index.ts'
import { readDeviceObject, writeDeviceObject } from '../../device-storage.ts'

interface ReferenceSettings {
  /** Horizontal offset of the reference image, in px. */
  x: number
  y: number
  /**
   * A factor, where 1 is the original size. The transform puts the translation before the scaling,
   * so the offsets aren't multiplied by it.
   */
  scale: number
  /** Opacity of the reference image, in percent. */
  opacity: number
  /**
   * Blends by difference, which turns matching pixels black at 100% opacity. At a lower opacity
   * the screen still shows through.
   */
  difference: boolean
}

const DEFAULT_SETTINGS: ReferenceSettings = { x: 0, y: 0, scale: 1, opacity: 50, difference: false }
const settingsKey = (screen: string) => `ds-gallery-ref-${screen}`

/**
 * Stored fields override the defaults, and a field missing from the stored object keeps its
 * default.
 */
const loadSettings = (screen: string): ReferenceSettings => ({
  ...DEFAULT_SETTINGS,
  ...readDeviceObject(settingsKey(screen)),
})

const ARROWS: Readonly<Record<string, readonly [x: number, y: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}

/** Shows a reference image over a screen, to compare them pixel by pixel. The arrow keys move the image. */
export function ReferenceOverlay({ screen, children }: { screen: string; children: ReactNode }) {
  // Read on mount only, so a different `screen` needs its own instance of this component.
  const [settings, setSettings] = useState(() => loadSettings(screen))
  const [picture, setPicture] = useState<string | null>(null)
  const chooser = useRef<HTMLInputElement>(null)
  const set = (fields: Partial<ReferenceSettings>) => setSettings((now) => ({ ...now, ...fields }))

  useEffect(() => {
    writeDeviceObject(settingsKey(screen), settings)
  }, [screen, settings])
  // An object URL keeps its file in memory until it is revoked. The cleanup does so when the
  // picture is replaced or removed, and on unmount.
  useEffect(() => {
    if (picture) return () => URL.revokeObjectURL(picture)
  }, [picture])
  useEffect(() => {
    if (!picture) return
    const onKeyDown = (event: KeyboardEvent) => {
      const arrow = ARROWS[event.key]
      // In a text field, the arrow keys must keep moving the cursor or changing the number.
      if (!arrow || (event.target as Element).closest('input, textarea')) return
      event.preventDefault()
      // With Shift, ArrowLeft changes `x` from 0 to -10 instead of -1.
      const by = event.shiftKey ? 10 : 1
      setSettings((now) => ({ ...now, x: now.x + arrow[0] * by, y: now.y + arrow[1] * by }))
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [picture])

  const { x, y, scale, opacity, difference } = settings
  return (
    <>
      <div className="gallery-reference">
        <input
          ref={chooser}
          type="file"
          hidden
          aria-label="Reference picture"
          accept="image/png,image/jpeg"
          onChange={(event) => {
            // The list is empty if the user cancels, and then the current picture stays.
            const [file] = event.target.files ?? []
            if (file) setPicture(URL.createObjectURL(file))
            // Without this reset, choosing the same file again wouldn't fire a change event.
            event.target.value = ''
          }}
        />
        <Button onClick={() => chooser.current?.click()}>Reference…</Button>
        {picture && (
          <>
            <NumericInput
              label="Opacity"
              prefix="24.opacity"
              unit="%"
              min={0}
              max={100}
              value={opacity}
              onChange={(value) => set({ opacity: value })}
            />
            <NumericInput
              label="Scale"
              prefix="S"
              precision={4}
              step={0.01}
              min={0.01}
              value={scale}
              onChange={(value) => set({ scale: value })}
            />
            <Checkbox label="Difference" checked={difference} onChange={(on) => set({ difference: on })} />
            <Button variant="ghost" onClick={() => setPicture(null)}>
              Remove
            </Button>
          </>
        )}
      </div>
      <div className="gallery-screen">
        {children}
        {picture && (
          <img
            src={picture}
            alt=""
            style={{
              opacity: opacity / 100,
              transform: `translate(${x}px, ${y}px) scale(${scale})`,
              mixBlendMode: difference ? 'difference' : undefined,
            }}
          />
        )}
      </div>
    </>
  )
}
