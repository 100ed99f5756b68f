/*
 * Shows the design tokens as the page really renders them: colours, text styles, elevations and
 * lengths. The token tables supply names, and CSS custom properties built from those names supply
 * the look, so a token needs both to show properly. Colours are read back from the browser, while
 * text sizes and lengths are printed from the tables.
 */
import { useLayoutEffect, useRef, useState } from 'react'
import { appColor, vuzirColor } from '../../../shared/design/theme-colors.ts'
import { elevation, radius, size, space, text } from '../../../shared/design/tokens.ts'
import { tooltipProps } from '../../design/index.ts'
import { ComponentSamples, useGallery } from '../context.tsx'
import { cssColorToHex } from '../to-hex.ts'

/** Shows a colour token and the value that the browser computes for it. */
function TokenSwatch({ name, variable }: { name: string; variable: string }) {
  const { theme } = useGallery()
  const chip = useRef<HTMLSpanElement>(null)
  const [color, setColor] = useState('')
  // The effect runs after the chip is in the document and before the browser paints, so the value
  // is filled in without a visible gap. A computed "rgba(0, 0, 0, 0.5)" is stored as it is and
  // shown as #00000080, since 0.5 × 255 rounds to 128, or 80 in hex.
  useLayoutEffect(() => {
    // the value depends on the theme, so read it again when the theme changes
    if (theme && chip.current) setColor(getComputedStyle(chip.current).backgroundColor)
  }, [theme])
  return (
    <span className="gallery-token" {...tooltipProps(`var(${variable}) = ${color}`)}>
      <span ref={chip} style={{ background: `var(${variable})` }} />
      {name}
      <small>{cssColorToHex(color)}</small>
    </span>
  )
}

/**
 * Keys are the prefixes of the custom properties, so a name in vuzirColor is looked up as
 * --vuzir-color-name. Renaming a key breaks that lookup.
 */
const COLORS = { 'vuzir-color': vuzirColor, 'ds-color': appColor }
/**
 * The shorthand keys end up in the headings, such as "Lengths --ds-space".
 */
const LENGTHS = { space, size, radius }

export const TokensSection = () => (
  <>
    <h1>Tokens</h1>
    {Object.entries(COLORS).map(([prefix, table]) => (
      <ComponentSamples key={prefix} name={`Colors --${prefix}`}>
        <div className="gallery-tokens">
          {Object.keys(table).map((name) => (
            <TokenSwatch key={name} name={name} variable={`--${prefix}-${name}`} />
          ))}
        </div>
      </ComponentSamples>
    ))}
    <ComponentSamples name="Text styles">
      {Object.entries(text).map(([name, style]) => (
        <p key={name} style={{ font: `var(--ds-font-${name})`, letterSpacing: `var(--ds-tracking-${name})` }}>
          {name} {style.size}/{style.line} 0123456789
        </p>
      ))}
    </ComponentSamples>
    <ComponentSamples name="Elevations">
      <div className="gallery-elevations">
        {Object.keys(elevation).map((name) => (
          <span key={name} style={{ boxShadow: `var(--ds-elevation-${name})` }}>
            {name}
          </span>
        ))}
      </div>
    </ComponentSamples>
    {Object.entries(LENGTHS).map(([family, table]) => (
      <ComponentSamples key={family} name={`Lengths --ds-${family}`}>
        <div className="gallery-tokens">
          {Object.entries(table).map(([name, px]) => (
            <span key={name} className="gallery-token">
              {name}
              <small>{px} px</small>
            </span>
          ))}
        </div>
      </ComponentSamples>
    ))}
  </>
)
