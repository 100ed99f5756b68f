/*
 * Lays out the bars in device pixels and lets a single `zoom` on the outer element bring them to
 * their size on the page. `listBarParts` decides which parts exist and in what order, and `draw`
 * turns each into markup. Rows of items from the toolbar, the status bar, the bottom bar and the
 * floating bar all end in `BarItems`, which tells icons, texts and the address field apart.
 * Nothing here holds state, so the result follows from the props alone.
 */
import type { CSSProperties, ReactNode } from 'react'
import {
  activeAppName,
  type BarItem,
  type BarPart,
  BOTTOM_BAR_ITEMS,
  barColors,
  edgeBlurLayers,
  FLOATING_BAR_ITEMS,
  listBarParts,
  STATUS_BAR_ITEMS,
  statusBarSideWidth,
  toolbarRows,
} from '../../../shared/prototype/device-ui/bars.ts'
import type { Box } from '../../../shared/prototype/device-ui/device-images.ts'
import type { DeviceBarsLayout } from '../../../shared/prototype/device-ui/layout.ts'
import { BarIcon } from './BarIcon.tsx'
import './device.css'

interface Props {
  layout: DeviceBarsLayout
  /** Position and size of the device's screen on the page, in px. */
  screen: Box
  /** Size of one device pixel on the page, in px. */
  scale: number
  /** Radius of the screen's corners, in device pixels. */
  radius: number
  screenColor?: string
  /** The URL that the browser's address field shows. */
  site: string
  /** Whether a phone browser's floating bar is small, because the page was scrolled down. */
  collapsed?: boolean
}

/** Draws a device's system bars and the bars of a browser over the prototype. */
export function DeviceChrome({
  layout,
  screen: screenBox,
  scale,
  radius: cornerRadius,
  screenColor,
  site: shownUrl,
  collapsed = false,
}: Props) {
  const { dark, tint } = barColors(screenColor)
  // Converts from page px to device pixels: a screen 195 px wide at a scale of 0.5 is 390 wide
  // here. `scale` must not be 0.
  const width = screenBox.w / scale
  // `zoom` also multiplies the position, so `left` and `top` are divided by `scale` like the size.
  // With a scale of 0.5, an `x` of 100 becomes a `left` of 200, which lands at 100 on the page
  // again. The radius already comes in device pixels and is used as it is.
  const style: CSSProperties & { '--tint': string; '--radius': string } = {
    '--tint': tint,
    '--radius': `${cornerRadius}px`,
    width,
    height: screenBox.h / scale,
    borderRadius: cornerRadius,
    // scale with `zoom` instead of a transform: under a transform, bars that blur their background would blur the wrong
    // area
    zoom: scale,
    left: screenBox.x / scale,
    top: screenBox.y / scale,
  }
  const draw = (part: BarPart): ReactNode => {
    switch (part.part) {
      case 'edge':
        return <EdgeBlur side={part.side} height={part.height} />
      case 'status':
        return <StatusBar layout={layout} width={width} />
      case 'toolbar':
        // The toolbar starts where the status bar ends, so the status bar's height is its `top`.
        return (
          <div className="device-toolbar" style={{ top: layout.status, height: part.height }}>
            {toolbarRows(layout).map((row, i) => (
              <BarRow key={i} items={row} site={shownUrl} />
            ))}
          </div>
        )
      case 'floating':
        return <FloatingBrowserBar site={shownUrl} collapsed={collapsed} />
      case 'bottom':
        return (
          <div className="device-bottom" style={{ height: part.height }}>
            <BarRow items={BOTTOM_BAR_ITEMS} site={shownUrl} />
          </div>
        )
      case 'home':
        return <i className="device-home" data-gesture={part.gesture ? '' : undefined} />
    }
  }
  return (
    <div
      className="device-chrome"
      aria-hidden
      data-device-chrome={layout.kind}
      data-browser={layout.browser}
      data-landscape={layout.landscape ? '' : undefined}
      data-dark={dark ? '' : undefined}
      style={style}
    >
      {listBarParts(layout).map((part, i) => (
        <div key={i} className="device-part">
          {draw(part)}
        </div>
      ))}
    </div>
  )
}

/**
 * Stacks several blurs, each limited by its own mask, with a tint as the last element on top. The
 * blur strength is the key, so the layers of one side need different strengths.
 */
function EdgeBlur({ side, height }: { side: 'top' | 'bottom'; height: number }) {
  return (
    <div className="device-edge" data-side={side} style={{ height }}>
      {edgeBlurLayers(side).map(({ blur, mask }) => (
        <i key={blur} style={{ backdropFilter: `blur(${blur}px)`, maskImage: mask }} />
      ))}
      <i className="device-edge-tint" />
    </div>
  )
}

function StatusBar({ layout, width }: { layout: DeviceBarsLayout; width: number }) {
  const { kind, status, toolbar } = layout
  const { left, right } = STATUS_BAR_ITEMS[kind]
  const phone = kind === 'iphone' || kind === 'iphone-home'
  // On phones both sides get the same calculated width. Other kinds pass no width and leave it to
  // the styles.
  const side = phone ? { width: statusBarSideWidth(kind, width) } : undefined
  // The app's name depends on the layout, so it can't be part of the fixed `STATUS_BAR_ITEMS` and
  // is put before the left items here.
  const front = kind === 'mac' ? [{ text: activeAppName(layout), bold: true }] : []
  return (
    <div className="device-status" style={{ height: status }} data-over-toolbar={toolbar ? '' : undefined}>
      <span className="device-side" style={side}>
        <BarItems items={[...front, ...left]} />
      </span>
      <span className="device-side" style={side}>
        <BarItems items={right} />
      </span>
    </div>
  )
}

const BarRow = (props: { items: readonly BarItem[]; site: string }) => (
  <div className="device-row">
    <BarItems {...props} />
  </div>
)

/**
 * `site` is optional because the status bar passes none. If its items held an address field, that
 * field would be empty.
 */
function BarItems({ items, site: shownUrl = '' }: { items: readonly BarItem[]; site?: string }) {
  return items.map((item, i) => {
    // Strings have to be handled first, because the `in` check below throws a TypeError on a
    // string.
    if (typeof item === 'string') return <BarIcon key={i} sign={item} />
    if ('text' in item)
      return (
        <span key={i} className="device-text" data-bold={item.bold ? '' : undefined}>
          {item.text}
        </span>
      )
    // What remains is the address field. `item.site` only goes into an attribute for the styles,
    // while the visible address is `shownUrl`. Signs are keys here, so none may occur twice within
    // `before` or within `after`.
    return (
      <span key={i} className="device-site" data-site={item.site}>
        {item.before.map((sign) => (
          <BarIcon key={sign} sign={sign} small />
        ))}
        <span className="device-address">{shownUrl}</span>
        {item.after.map((sign) => (
          <BarIcon key={sign} sign={sign} small />
        ))}
      </span>
    )
  })
}

/**
 * Gives each item a pill of its own by passing `BarItems` a list of one. Items that aren't plain
 * icons get the wide pill.
 */
function FloatingBrowserBar({ site: shownUrl, collapsed }: { site: string; collapsed: boolean }) {
  return (
    <div className="device-floating" data-collapsed={collapsed ? '' : undefined}>
      {FLOATING_BAR_ITEMS.map((item, i) => (
        <div key={i} className="device-pill" data-wide={typeof item === 'string' ? undefined : ''}>
          <BarItems items={[item]} site={shownUrl} />
        </div>
      ))}
    </div>
  )
}
