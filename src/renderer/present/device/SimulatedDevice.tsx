import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { Engine, PresentState } from '../../../../engine/index.ts'
import { rgbToHex } from '../../../shared/design/color.ts'
import {
  fitDeviceImageToScreen,
  marginsAroundScreen,
} from '../../../shared/prototype/device-ui/device-images.ts'
import { deviceBarsKind, layOutDeviceBars } from '../../../shared/prototype/device-ui/layout.ts'
import { findDevicePreset } from '../../../shared/prototype/devices.ts'
import { DeviceChrome } from './DeviceChrome.tsx'
import { useDeviceImage } from './device-images.ts'
import { useDeviceUi } from './settings.ts'

interface Props {
  engine: Engine
  state: PresentState
  canvas: HTMLCanvasElement
  page?: string
  /** The URL that the simulated browser shows in its address field. */
  site: string
}

const NO_BARS = { top: 0, bottom: 0, under: false }

/** The simulated device around a prototype: its image, its system bars and the bars of a browser. */
export function SimulatedDevice({ engine, state, canvas, page: pageId, site: shownUrl }: Props) {
  const { deviceScreen: place, devicePreset, responsive } = state
  const settings = useDeviceUi()
  const art = useDeviceImage(devicePreset)
  const preset = state.deviceType === 'PRESET' && !responsive ? devicePreset : null
  const layout = layOutDeviceBars(deviceBarsKind(preset), preset, settings, !!place?.landscape)
  const picture = preset && state.bareDevice ? art : null
  const { w, h } = place ?? { w: 1, h: 1 }
  const device = deviceScreenSize(preset, !!place?.landscape) ?? {
    w: w / (place?.scale || 1),
    h: h / (place?.scale || 1),
  }
  const collapsed = useIsBrowserBarCollapsed(state)

  // the engine has to know the height of the bars before the device is first painted
  const { top, under } = layout
  // A home indicator, the thin line at the bottom of a phone's screen, covers the prototype without changing its
  // height. A floating browser bar covers more, so the prototype gets extra space to scroll, and its end stays
  // reachable.
  const bottom = under && !layout.floatingBar ? 0 : layout.bottom
  const { clientWidth, clientHeight } = canvas
  const around = picture
    ? marginsAroundScreen(picture, device, { w: clientWidth, h: clientHeight }, state.scale)
    : ([0, 0, 0, 0] as const)
  const room = around.join()
  useLayoutEffect(() => {
    if (engine.destroyed) return
    const [left = 0, above = 0, right = 0, below = 0] = room.split(',').map(Number)
    engine.presentSetOptions({
      bars: top || bottom ? { top, bottom, under } : NO_BARS,
      around: [left, above, right, below],
    })
  }, [engine, top, bottom, under, room])

  const radius = picture ? (picture.radius / Math.min(picture.hole.w, picture.hole.h)) * Math.min(w, h) : 0
  const { x = 0, y = 0 } = place ?? {}
  const clip =
    picture && place
      ? `inset(${y - 0.5}px ${clientWidth - x - w - 0.5}px ${clientHeight - y - h - 0.5}px ${x - 0.5}px round ${radius + 0.5}px)`
      : ''
  useLayoutEffect(() => {
    const stage = canvas.parentElement!
    const ground = pageId ? engine.readNode(pageId, { fields: ['prototypeBackgroundColor'] }) : null
    // the page's background colour fills the area outside the screen's rounded corners
    stage.style.background =
      (clip && ground?.prototypeBackgroundColor && rgbToHex(ground.prototypeBackgroundColor)) || ''
    canvas.style.clipPath = clip
    return () => {
      stage.style.background = canvas.style.clipPath = ''
    }
  }, [canvas, engine, pageId, clip])

  if (!place || !preset) return null
  const scale = w / device.w
  const { width, height, transform } = picture
    ? fitDeviceImageToScreen(picture, place)
    : { width: 0, height: 0, transform: '' }
  return (
    <>
      {/* the screen's background, which blurred bars need behind them, also in the rounded corners */}
      {picture && (
        <i
          className="device-ground"
          style={{
            left: x,
            top: y,
            width: w,
            height: h,
            borderRadius: 0.75 * radius,
            background: state.screenColor,
          }}
        />
      )}
      <DeviceChrome
        layout={layout}
        screen={place}
        scale={scale}
        radius={radius / scale}
        screenColor={state.screenColor}
        site={shownUrl}
        collapsed={collapsed}
      />
      {picture && (
        <img
          className="device-picture"
          src={picture.url}
          alt=""
          draggable={false}
          style={{ width, height, transform }}
        />
      )}
    </>
  )
}

/**
 * Returns the exact size of a device's screen. The engine reports rounded sizes, which would leave gaps between the
 * bars and the screen.
 */
function deviceScreenSize(preset: string | null, landscape: boolean) {
  const known = findDevicePreset(preset ?? undefined)?.preset
  if (!known) return null
  const [, , width, height] = known
  return width > height === landscape ? { w: width, h: height } : { w: height, h: width }
}

/**
 * `FROM` is how far the user must have scrolled before a browser's bar gets smaller. `BY` is the smallest scroll step
 * that changes the bar. Both are in units of the design.
 */
const [FROM, BY] = [24, 4]

/**
 * Whether a browser's bar is small. It gets smaller when the user scrolls down, and returns to its full size when they
 * scroll up.
 */
function useIsBrowserBarCollapsed({ screen, baseScroll: [, y] }: PresentState): boolean {
  const [collapsed, setCollapsed] = useState(false)
  const last = useRef({ screen, y })
  useEffect(() => {
    const before = last.current
    last.current = { screen, y }
    if (before.screen !== screen || y <= 0 || y < before.y - BY) setCollapsed(false)
    else if (y > before.y + BY && y > FROM) setCollapsed(true)
  }, [screen, y])
  return collapsed
}
