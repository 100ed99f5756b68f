/*
 * Gathers the colours of variables and styles into named sets of CSS strings for the colour
 * picker. `useSwatchSets` calls `collectSwatches` for the local assets and for each library, with
 * a different way to look up variable values. The id of the chosen set lives in React state and is
 * also written to the device's storage, from which a newly mounted picker starts.
 */
import { useMemo, useState } from 'react'
import { rgbToHex } from '../../../../shared/design/color.ts'
import { intlLocale } from '../../../../shared/i18n/index.ts'
import { resolveVariable } from '../../../../shared/variables/values.ts'
import { useT } from '../../../design/index.ts'
import { readDeviceValue, writeDeviceValue } from '../../../device-storage.ts'
import { useRemoteAssets } from '../../libraries/hooks.ts'
import { remoteVariableValue } from '../../libraries/remote-assets.ts'
import type { EditorVariable, StyleRecord } from '../../variables/variable-index.ts'
import { isColor } from '../variables/asset-icons.tsx'
import { useLocalAssets } from '../variables/pills.tsx'

/**
 * Channels range from 0 to 1 and are scaled to 255 for CSS.
 */
interface Color {
  r: number
  g: number
  b: number
}

/** Returns a colour as CSS: as a hex value if it is opaque, otherwise as `rgba()`. */
export function colorToCss(color: Color, alpha: number): string {
  if (alpha >= 1) return rgbToHex(color)
  const [r, g, b] = [color.r, color.g, color.b].map((channel) => Math.round(channel * 255))
  // Alpha is rounded to two decimals, so 0.126 becomes 0.13.
  return `rgba(${r}, ${g}, ${b}, ${Math.round(alpha * 100) / 100})`
}

/** Returns the colours of variables and styles as CSS, without duplicates. */
export function collectSwatches(
  variables: readonly Pick<EditorVariable, 'id' | 'type'>[],
  styles: readonly Pick<StyleRecord, 'kind' | 'node'>[],
  valueOfVariable: (id: string) => unknown,
): string[] {
  // Duplicates are detected by their CSS text. A set keeps insertion order, so variables come
  // before styles.
  const found = new Set<string>()
  for (const { id, type } of variables) {
    const value = type === 'COLOR' ? valueOfVariable(id) : null
    if (isColor(value)) found.add(colorToCss(value, value.a ?? 1))
  }
  for (const { kind, node } of styles) {
    // The last solid paint that isn't hidden represents the style. A missing `visible` counts as
    // visible.
    const top =
      kind === 'FILL' &&
      node.fillPaints?.findLast(({ type, visible, color }) => type === 'SOLID' && visible !== false && color)
    // Both kinds of transparency are multiplied: an alpha of 0.5 at an opacity of 0.5 gives 0.25.
    if (top && top.color) found.add(colorToCss(top.color, (top.color.a ?? 1) * (top.opacity ?? 1)))
  }
  return [...found]
}

export interface SwatchSet {
  id: string
  label: string
  colors: string[]
  separated?: boolean
}

const SWATCH_SET_KEY = 'mirelo.swatchSet'
const savedSwatchSet = (): string => readDeviceValue(SWATCH_SET_KEY) ?? 'page'

/**
 * Returns the colour swatches that the picker offers in addition to the page's colours: those of the file's own
 * variables and styles, and those of each library.
 */
export function useSwatchSets() {
  const t = useT()
  const assets = useLocalAssets()
  const remote = useRemoteAssets()
  const sets = useMemo(() => {
    const valueOf = (id: string) => resolveVariable(id, assets.lookup)
    // Copied first because `sort` reorders an array in place.
    const libraries = [...remote]
      .sort((a, b) => a.name.localeCompare(b.name, intlLocale()))
      .map((source): SwatchSet => {
        const { library, name, variables, styles } = source
        const colors = collectSwatches(variables, styles, (id) => remoteVariableValue(id, source))
        return { id: `library:${library}`, label: name, colors }
      })
      .filter(({ colors }) => colors.length > 0)
    // This has to follow sorting and filtering, so that the mark lands on the first library that
    // has colours.
    if (libraries[0]) libraries[0].separated = true
    const colors = collectSwatches(assets.variables, assets.styles, valueOf)
    const local: SwatchSet = { id: 'local', label: t('Local assets'), colors }
    return colors.length > 0 ? [local, ...libraries] : libraries
  }, [assets, remote, t])
  // Passing the function itself makes React read the storage on the first render only.
  const [set, setSet] = useState(savedSwatchSet)
  const onSet = (id: string) => {
    setSet(id)
    writeDeviceValue(SWATCH_SET_KEY, id)
  }
  // `set` isn't checked against `sets`. The default 'page' isn't among them, for example.
  return { sets, set, onSet }
}
