/*
 * Checks whether the edited colour stands out enough from its background and shows the result as a
 * row with settings. useContrastCheck keeps the chosen category and level, derives the required
 * ratio from them and returns it with the measured ratio, the limit lines and a corrected colour.
 * ContrastRow only displays that result: its menu calls the setters in the check, which leads to a
 * new check, and its correction button writes to the PaintEdit.
 */
import { useMemo, useRef, useState } from 'react'
import { hexWithoutHash, type Rgba, rgbToHex } from '../../../shared/design/color.ts'
import {
  CONTRAST_RATIOS,
  type ContrastCategory,
  type ContrastLevel,
  type ContrastLines,
  contrastLines,
  contrastRatio,
  findContrastingColor,
} from '../../../shared/design/contrast.ts'
import { useT } from '../../boot/locale.ts'
import { Icon } from '../icons/Icon.tsx'
import { MenuButton } from '../menus/MenuButton.tsx'
import type { MenuEntry } from '../menus/menu-entries.ts'
import { Popover } from '../overlay/Popover.tsx'
import { tooltipProps } from '../overlay/Tooltip.tsx'
import { Swatch } from './Swatch.tsx'
import type { PaintEdit } from './use-paint-edit.ts'

/**
 * 'mixed' has no required ratio, so it yields neither lines nor a correction.
 */
type Category = ContrastCategory | 'mixed'

export interface ContrastCheck {
  background: Rgba
  /** The contrast ratio that accessibility guidelines require. Null if they require none. */
  required: number | null
  ratio: number
  /**
   * Also false when nothing is required, so look at `required` first.
   */
  met: boolean
  /**
   * Null when no ratio is required.
   */
  lines: ContrastLines | null
  /** The colour that has enough contrast and is closest to the edited colour. */
  correction: Rgba | null
  /**
   * The category in effect: the user's choice, or the detected one if the choice is 'auto'.
   */
  category: Category
  /**
   * Kept apart from `category` so that the menu can name the detected category even while another
   * one is chosen.
   */
  detected: Category
  choice: 'auto' | ContrastCategory
  level: ContrastLevel
  setChoice: (choice: 'auto' | ContrastCategory) => void
  setLevel: (level: ContrastLevel) => void
}

/** Measures the contrast between the edited colour and the background behind it. */
export function useContrastCheck(
  edit: PaintEdit,
  background: Rgba | undefined,
  detectedCategory: Category,
  enabled: boolean,
): ContrastCheck | null {
  const [choice, setChoice] = useState<'auto' | ContrastCategory>('auto')
  const [level, setLevel] = useState<ContrastLevel>('AA')
  const category = choice === 'auto' ? detectedCategory : choice
  // Partial, because a category may have no ratio for a level. `required` is then null and the row
  // shows no verdict.
  const levels: Partial<Record<ContrastLevel, number>> = category === 'mixed' ? {} : CONTRAST_RATIOS[category]
  const required = levels[level] ?? null
  const { color, hsv } = edit
  const hue = hsv.h / 360
  const on = enabled && background !== undefined
  // The channels are separate numbers so that the memo below compares values. A new background
  // object with the same colour doesn't compute the lines again. The zeros only fill the gap while
  // `on` is false, and the lines are not computed then.
  const [br, bg, bb] = background ? [background.r, background.g, background.b] : [0, 0, 0]

  // the lines in the colour square depend only on hue and opacity, so dragging in the square doesn't compute them again
  const lines = useMemo(
    () => (on && required ? contrastLines(required, hue, color.a, { r: br, g: bg, b: bb, a: 1 }) : null),
    [on, required, hue, color.a, br, bg, bb],
  )
  // This return has to come after all hooks, because React needs the same hooks to run on every
  // render.
  if (!on || !background) return null
  const ratio = contrastRatio(color, background)
  // Reaching the ratio exactly is enough. If 4.5 is required, 4.5 passes, while 4.49 fails and
  // leads to the search for a correction.
  const met = required !== null && ratio >= required
  const correction =
    required !== null && !met
      ? findContrastingColor({ ratio: required, hue, alpha: color.a, fg: color, bg: background })
      : null
  return {
    background,
    required,
    ratio,
    met,
    lines,
    correction,
    category,
    detected: detectedCategory,
    choice,
    level,
    setChoice,
    setLevel,
  }
}

/**
 * These texts are also the keys for translation. They go through t() where they are shown.
 */
const CATEGORY_LABEL: Readonly<Record<Category, string>> = {
  largeText: 'Large text',
  normalText: 'Normal text',
  graphics: 'Graphics',
  mixed: 'Mixed',
}

interface ContrastRowProps {
  edit: PaintEdit
  check: ContrastCheck
  /** Shows the suggested colour in the colour square while the pointer is over the button that applies it. */
  onOffer: (color: Rgba | null) => void
}

export function ContrastRow({ edit, check, onOffer }: ContrastRowProps) {
  const t = useT()
  const button = useRef<HTMLButtonElement>(null)
  // Both the position of the popover and its open state: null means closed.
  const [anchor, setAnchor] = useState<{ left: number; right: number; top: number; bottom: number } | null>(
    null,
  )
  // When the popover last closed, on the clock of performance.now().
  const closedAt = useRef(0)
  const { color } = edit
  const { background, ratio, required, met, correction, level } = check

  // The popover's onClose can run before the click reaches this button. `anchor` may then already
  // be null, and only the time since closing tells that this click was meant to close it.
  const toggle = () => {
    // this click may have just closed the popover, and must not open it again
    if (anchor || performance.now() - closedAt.current < 200) return setAnchor(null)
    const box = button.current?.getBoundingClientRect()
    const picker = button.current?.closest('[data-ds="Popover"]')?.getBoundingClientRect()
    if (!box) return
    // The popover lines up with the left edge of the surrounding picker, not with the button.
    // Equal left and right make the anchor a line without width: a picker at 500 gives 502 for
    // both. Without a surrounding picker, the button's own edge is used.
    const left = (picker ?? box).left + 2
    setAnchor({ left, right: left, top: box.top - 10, bottom: box.bottom - 10 })
  }
  // The ids have the form kind.value, which `choose` takes apart again. Keep the two in step.
  const settings = (): MenuEntry[] => {
    const { choice, category, detected } = check
    const entry = (id: ContrastCategory) => ({
      id: `category.${id}`,
      label: t(CATEGORY_LABEL[id]),
      checked: choice === id,
      radio: true,
    })
    const ratios: Partial<Record<ContrastLevel, number>> =
      category === 'mixed' ? {} : CONTRAST_RATIOS[category]
    // Adds the ratio to the label, for example " (3 : 1)" for a ratio of 3, or nothing if the
    // category has none.
    const asked = (at: ContrastLevel) => (ratios[at] ? ` (${ratios[at]} : 1)` : '')
    const graphics = category === 'graphics'
    return [
      { header: t('Category') },
      {
        id: 'category.auto',
        label: t('Auto ({category})', { category: t(CATEGORY_LABEL[detected]) }),
        checked: choice === 'auto',
        radio: true,
      },
      entry('largeText'),
      entry('normalText'),
      entry('graphics'),
      '-',
      { header: t('Level') },
      { id: 'level.AA', label: t('AA · Essential') + asked('AA'), checked: level === 'AA', radio: true },
      {
        id: 'level.AAA',
        label: graphics ? t('AAA · Only for text') : t('AAA · Enhanced') + asked('AAA'),
        checked: level === 'AAA',
        radio: true,
        disabled: graphics,
      },
    ]
  }
  const choose = (id: string) => {
    // 'level.AA' sets the level to AA, and 'category.auto' sets the choice to auto. The casts hold
    // only because the ids come from `settings`.
    const [kind, value] = id.split('.')
    if (kind === 'level') check.setLevel(value as ContrastLevel)
    else check.setChoice(value as 'auto' | ContrastCategory)
  }
  // Used in both the button and the plain label below, so that they look the same.
  const standard = (
    <>
      <Icon name={met ? '24.check' : '24.fail.small'} />
      {level}
    </>
  )
  // The level appears only if a ratio is required. It is a button only if there is a correction to
  // apply; otherwise it is plain text, which covers both a sufficient contrast and a failure for
  // which no colour was found. The non-breaking spaces keep the ratio on one line.
  return (
    <div role="status" aria-label={t('Contrast')} className="ds-picker-row ds-contrast-row">
      <button
        ref={button}
        type="button"
        aria-label={t('Contrast')}
        aria-pressed={anchor !== null}
        aria-expanded={anchor !== null}
        className="ds-contrast-ratio"
        onClick={toggle}
      >
        <svg width={16} height={16} aria-hidden>
          <circle
            cx={8}
            cy={8}
            r={7}
            fill={rgbToHex(background)}
            stroke="var(--ds-color-border-translucent-strong)"
          />
          <path d="M3 9c2-3 3.5-3 5-1s3 2 5-1" fill="none" stroke={rgbToHex(color)} strokeWidth={2} />
        </svg>
        {`${ratio.toFixed(2)}\u00a0:\u00a01`}
      </button>
      {required !== null &&
        (correction ? (
          <button
            type="button"
            data-met="false"
            aria-label={t("Doesn't meet {standard}", { standard: level })}
            className="ds-contrast-standard"
            onPointerEnter={() => onOffer(correction)}
            onPointerLeave={() => onOffer(null)}
            onClick={() => {
              // Applying the colour can remove this button from under the pointer, and a removed
              // element may get no leave event. The suggestion is therefore withdrawn here.
              onOffer(null)
              // Only the RGB channels come from the correction; the opacity stays as the user set
              // it.
              edit.setColor({ ...correction, a: color.a }, { final: true, source: 'pick' })
            }}
            {...tooltipProps(t('Auto-correct'))}
          >
            {standard}
          </button>
        ) : (
          <span data-met={met} className="ds-contrast-standard">
            {standard}
          </span>
        ))}
      <MenuButton
        label={t('Contrast settings')}
        tooltip
        menuWidth={200}
        align="center"
        gap={6}
        flip
        entries={settings}
        onSelect={choose}
      >
        <Icon name="24.adjust.small" />
      </MenuButton>
      {anchor && (
        <Popover
          anchor={anchor}
          placement="left"
          width={180}
          label={t('Contrast')}
          onClose={() => {
            // `toggle` reads this time to recognise a click that has just closed the popover.
            closedAt.current = performance.now()
            setAnchor(null)
          }}
        >
          <dl className="ds-contrast-pair">
            {[
              [t('Foreground'), color],
              [t('Background'), background],
            ].map(([name, shown]) => (
              <div key={name as string}>
                <dt>{name as string}</dt>
                <dd>
                  <Swatch color={rgbToHex(shown as Rgba)} opacity={(shown as Rgba).a * 100} size={16} />
                  {hexWithoutHash(rgbToHex(shown as Rgba)).toUpperCase()}
                </dd>
              </div>
            ))}
          </dl>
        </Popover>
      )}
    </div>
  )
}
