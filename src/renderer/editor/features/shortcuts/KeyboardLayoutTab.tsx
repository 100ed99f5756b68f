/*
 * Offers a choice of keyboard layouts and draws the chosen one. The choice is written to the
 * shortcut settings, and the hook on those settings supplies the layout for the next drawing. Each
 * row of the drawing is a list of keys with their widths. A tall Enter key is drawn from its upper
 * row and reaches into the next one, where the 'EnterLower' entry becomes an empty element that
 * only keeps the space free.
 */
import { keyboardRowsToDraw } from '../../../../shared/shortcuts/keyboard-layouts.ts'
import { KEYBOARD_LAYOUTS } from '../../../../shared/shortcuts/shortcut-settings.ts'
import { Select, type SelectOption, useT } from '../../../design/index.ts'
import { shortcutPrefs, useShortcutSettings } from '../../commands/index.ts'

/**
 * Names are English and are translated where they are used. A layout without an entry here is
 * shown by its id.
 */
const LAYOUT_NAMES: Readonly<Record<string, string>> = {
  generic: 'Other',
  us: 'English (US)',
  zh: 'Chinese',
  dvorak: 'Dvorak',
  'en-gb-mac': 'English (UK, Mac)',
  'en-gb-pc': 'English (UK, PC)',
  de: 'German',
  fr: 'French',
  'fr-pc': 'French (PC)',
  it: 'Italian',
  es: 'Spanish',
  'es-419': 'Spanish (Latin America)',
  pt: 'Portuguese',
  sv: 'Swedish',
  fi: 'Finnish',
  no: 'Norwegian',
  da: 'Danish',
  ko: 'Korean',
  ja: 'Japanese',
  'tr-q-mac': 'Turkish Q',
  'tr-f': 'Turkish F',
}

/** Returns the options for choosing a keyboard layout: the detected layout first, and "Other" last. */
export function keyboardLayoutOptions(
  detected: string | undefined,
  t: (text: string) => string,
): SelectOption<string>[] {
  const option = (id: string) => ({ value: id, label: t(LAYOUT_NAMES[id] ?? id) })
  const [first = 'generic', ...others] = KEYBOARD_LAYOUTS
  // Moves the first layout to the end and leaves out the detected one, so that it isn't listed
  // twice. With the layouts generic, us and de, and de detected, the result is de under
  // "Detected", then us and generic under "Other layouts". If nothing is detected, it is us, de
  // and generic without headers.
  const rest = [...others, first].filter((id) => id !== detected).map(option)
  return detected
    ? [{ header: t('Detected') }, option(detected), { header: t('Other layouts') }, ...rest]
    : rest
}

/** Lets the user choose the keyboard layout that shortcuts are based on, and shows a drawing of that keyboard. */
export function KeyboardLayoutTab() {
  const t = useT()
  const { layout, layoutPicked } = useShortcutSettings()
  const name = t(LAYOUT_NAMES[layout] ?? layout)
  return (
    <div className="shortcuts-layout">
      <div className="shortcuts-layout-choice">
        <span>{t('Keyboard layout:')}</span>
        <Select
          label={t('Keyboard layout')}
          width={179}
          openUnhighlighted
          value={layout}
          options={keyboardLayoutOptions(shortcutPrefs.detectedLayout(), t)}
          onChange={(next) => shortcutPrefs.update({ layout: next })}
        />
        {layoutPicked && layout !== 'generic' && (
          <p>
            {t('Keyboard shortcuts won’t automatically change if you change your system keyboard layout')}
          </p>
        )}
      </div>
      <div role="img" aria-label={t('{layout} keyboard', { layout: name })} className="shortcuts-keyboard">
        {keyboardRowsToDraw(layout).map((row, i) => (
          <div key={i}>
            {row.map((key) =>
              key.code === 'EnterLower' ? (
                <span key={key.code} style={{ width: key.width }} />
              ) : (
                <kbd key={key.code} data-tall={key.tall ? '' : undefined} style={{ width: key.width }}>
                  {key.tall && <IsoEnterKey top={key.width} lower={key.tall.width} />}
                  <span>{key.legend}</span>
                </kbd>
              ),
            )}
          </div>
        ))}
      </div>
    </div>
  )
}

/**
 * Together with the gap, this gives the height of the tall Enter key: 26 * 2 + 5 = 57.
 */
const KEY_HEIGHT = 26
const GAP = 5

/** Draws the Enter key of an ISO keyboard, which is two rows high and wider at the top. */
function IsoEnterKey({ top: topWidth, lower: lowerWidth }: { top: number; lower: number }) {
  // Both parts of the key end at the same right edge, so the lower part starts at the difference
  // of the widths. Widths of 40 and 30 put it at 10.
  const [r, height, at] = [4, KEY_HEIGHT * 2 + GAP, topWidth - lowerWidth]
  // The outline lies half a unit inside the edges, so that a line one unit wide isn't cut off by
  // the svg.
  const right = topWidth - 0.5
  const bottom = height - 0.5
  const inner = KEY_HEIGHT - 0.5
  // Runs clockwise from the top left: along the top, down the right side, along the bottom, up to
  // the step, left to the edge of the upper part and back up. With widths of 40 and 30, the right
  // side is at 39.5, the bottom at 56.5, and the step at 10.5 across and 25.5 down. The inner
  // corner of the step is sharp; the other five are rounded with radius r.
  const path = [
    `M${0.5 + r} .5H${right - r}a${r} ${r} 0 0 1 ${r} ${r}V${bottom - r}a${r} ${r} 0 0 1 -${r} ${r}`,
    `H${at + 0.5 + r}a${r} ${r} 0 0 1 -${r} -${r}V${inner}H${0.5 + r}a${r} ${r} 0 0 1 -${r} -${r}`,
    `V${0.5 + r}a${r} ${r} 0 0 1 ${r} -${r}z`,
  ].join('')
  return (
    <svg width={topWidth} height={height} aria-hidden="true">
      <path d={path} />
    </svg>
  )
}
