/*
 * Draws the pills that replace a value when a variable or a style supplies it. The variable pills
 * resolve their id through useVariableName, which reads the live asset index and falls back to the
 * engine's node, so a pill can keep its name when the index has no such variable. A click hands
 * the button to the caller as an anchor, and a detach is only reported: the pills change no
 * binding themselves.
 */
import { useSyncExternalStore } from 'react'
import { hexWithoutHash, rgbToHex } from '../../../../shared/design/color.ts'
import { tx } from '../../../../shared/i18n/index.ts'
import { STYLE_KIND_SINGULAR } from '../../../../shared/styles/styles.ts'
import { splitName } from '../../../../shared/variables/names.ts'
import { cx, FieldPrefix, IconButton, Swatch, tooltipProps, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import type { Paint } from '../../images/paints.ts'
import {
  type EditorVariable,
  type LocalAssets,
  type StyleRecord,
  variableIndexOf,
} from '../../variables/variable-index.ts'
import { StyleIcon } from './asset-icons.tsx'
import './variables.css'

/** Returns the variables and styles of the file, and renders the component again when they change. */
export function useLocalAssets(): LocalAssets {
  const variables = variableIndexOf(useEditor())
  // React compares the results of `get` by identity, so it must return the same object until
  // something changes, or the component would render without end. Both functions are passed
  // detached and can't rely on `this`.
  return useSyncExternalStore(variables.subscribe, variables.get)
}

export interface VariableName {
  /**
   * Null when no id was given and also when the id isn't in the index; `missing` tells the two
   * apart.
   */
  variable: EditorVariable | null
  /** The last part of the variable's path, for example "blue" of "colors/blue". */
  name: string
  /**
   * True when an id was given but the index doesn't have it, even if its name could still be read.
   */
  missing: boolean
}

function useVariableName(id: string | null): VariableName {
  const t = useT()
  const { engine } = useEditor()
  // The lookup runs before the check for null because it contains hooks, which React needs in the
  // same order on each render.
  const variable = useLocalAssets().lookup.variable(id ?? '') ?? null
  if (!id) return { variable: null, name: '', missing: false }
  if (variable) return { variable, name: splitName(variable.name).leaf, missing: false }
  // The engine may still hold a node under this id. Its name tells the user more than the general
  // "Missing variable", but the pill is marked as missing either way.
  const left = engine.readNode(id, { fields: ['name'] })?.name
  return { variable: null, name: left ? splitName(left).leaf : t('Missing variable'), missing: true }
}

export interface BoundPillProps {
  id: string
  /** Name of the field for screen readers, in English. */
  label: string
  prefix?: string
  /**
   * Takes the place of the whole tooltip and goes through `t`, so pass the untranslated text.
   */
  warning?: string | null
  /** The value that the variable has on the selected layer. */
  value?: string
  /** Whether to show the value instead of the variable's name. */
  showValue?: boolean
  /**
   * Gets the pill's name button, so that a picker can be placed beside it.
   */
  onOpen: (anchor: Element) => void
  onDetach: () => void
}

/** Replaces a field while a variable determines its value. Shows the variable, with a button to detach it. */
export function BoundVariablePill({
  id,
  label,
  prefix,
  warning,
  value,
  showValue,
  onOpen,
  onDetach,
}: BoundPillProps) {
  const t = useT()
  const { variable, name, missing } = useVariableName(id)
  // The full path goes into the label and tooltip, while the pill itself has room for the last
  // part only.
  const full = variable?.name ?? name
  // Filtering drops an absent description or value, so the tooltip has no blank gaps.
  const told = warning ? t(warning) : [full, variable?.description, value].filter(Boolean).join('\n\n')
  return (
    <span
      className="bound-pill"
      data-bound-variable={full}
      data-missing={missing ? '' : undefined}
      data-warning={warning ? '' : undefined}
    >
      {prefix && <FieldPrefix prefix={prefix} />}
      <button
        type="button"
        className="bound-pill-name"
        aria-label={`${t(label)}: ${full}`}
        onClick={(event) => onOpen(event.currentTarget)}
        {...tooltipProps(told)}
      >
        <span>{showValue && value && !missing ? value : name}</span>
      </button>
      <IconButton icon="24.detach.small" label={t('Detach variable')} onClick={onDetach} />
    </span>
  )
}

export interface ColorVariablePillProps {
  id: string
  color: { r: number; g: number; b: number; a?: number }
  /**
   * Multiplied with the colour's own alpha for the swatch and the tooltip; counts as 1 when
   * absent.
   */
  opacity?: number
  label: string
  onOpen: (anchor: Element) => void
  /**
   * Without it the pill has no detach button.
   */
  onDetach?: () => void
  className?: string
}

/**
 * Shows the variable's full path in the pill, where BoundVariablePill shows only the last part.
 */
export function ColorVariablePill(props: ColorVariablePillProps) {
  const { id, color, opacity = 1, label, onOpen, onDetach, className } = props
  const t = useT()
  const { variable, name, missing } = useVariableName(id)
  const full = variable?.name ?? name
  // Rounds to a tenth of a percent: alpha 0.5 with opacity 0.25 is 0.125, which becomes 125 and
  // then 12.5. A missing alpha counts as opaque.
  const percent = Math.round((color.a ?? 1) * opacity * 1000) / 10
  const hex = rgbToHex(color)
  return (
    <span
      className={cx('bound-pill', className)}
      data-bound-variable={full}
      data-missing={missing ? '' : undefined}
    >
      <button
        type="button"
        className="bound-pill-name"
        aria-label={`${tx('paint', label)}: ${full}`}
        onClick={(event) => onOpen(event.currentTarget)}
        {...tooltipProps(`${full}\n\n${hexWithoutHash(hex).toUpperCase()} · ${percent}%`)}
      >
        <Swatch size={14} color={hex} opacity={percent} />
        <span>{full}</span>
      </button>
      {onDetach && (
        <IconButton icon="24.detach.small" tone="secondary" label={t('Detach variable')} onClick={onDetach} />
      )}
    </span>
  )
}

/**
 * The pill shows the last part of the style's name; the tooltip and the label for screen readers
 * keep the full path.
 */
interface StylePillProps {
  style: StyleRecord
  shown: Paint
  onOpen: (anchor: Element) => void
}

/** Shows a style in a list of colours. A click opens it. */
export function StylePill({ style, shown, onOpen }: StylePillProps) {
  const t = useT()
  return (
    <span className="bound-pill" data-style-pill={style.name}>
      <button
        type="button"
        className="bound-pill-name"
        aria-label={`${t(STYLE_KIND_SINGULAR[style.kind])}: ${style.name}`}
        onClick={(event) => onOpen(event.currentTarget)}
        {...tooltipProps(style.name)}
      >
        <StyleIcon style={style} shown={shown} />
        <span>{splitName(style.name).leaf}</span>
      </button>
    </span>
  )
}
