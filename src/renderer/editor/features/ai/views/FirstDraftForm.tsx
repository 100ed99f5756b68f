/*
 * Shows a prompt field with a library choice while there is no draft, and style controls plus a
 * second prompt field once there is one. The controls keep their own copy of the style, so they
 * respond at once while the rebuild of the draft waits. A change goes into that copy and starts a
 * timer; when the timer fires or the controls are unmounted, the whole style is passed to
 * `restyleDraft`. Choosing a theme skips the timer and drops a rebuild that is still waiting. A
 * font is requested and settled before it enters the style.
 */
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { hexToRgba, rgbToHex } from '../../../../../shared/design/color.ts'
import { closestStyleName, type FontFamilyGroup } from '../../../../../shared/fonts/match.ts'
import { SegmentedControl, Select, Slider, useT } from '../../../../design/index.ts'
import { fonts } from '../../../fonts/index.ts'
import { ColorField } from '../../../panel/ColorField.tsx'
import type { AiActionsController } from '../controller.ts'
import { type DraftStyle, type FontRole, KITS, type KitTheme, kitById } from '../draft/kits.ts'
import type { DraftSession } from '../draft/plan.ts'
import type { AiActionsState } from '../state.ts'
import { PromptForm } from './Forms.tsx'

/**
 * How long a value has to stay the same before the draft is built again, in ms. Otherwise dragging a slider would
 * create a hundred undo steps.
 */
const REBUILD_DELAY_MS = 250

interface Props {
  ai: AiActionsController
  state: AiActionsState
}

/**
 * The form that creates a screen from a description. Afterwards it lets the user change the style and the content until
 * the menu is closed.
 */
export function FirstDraftForm({ ai, state: { draft } }: Props) {
  const t = useT()
  const [library, setLibrary] = useState('auto')
  // The two branches have different root elements, a fragment and a `PromptForm`, so React mounts
  // a new prompt field when the draft appears. That matters because `PromptForm` reads `typed`
  // only on mount: the field starts with the 'change' text and not with the description that was
  // just sent.
  if (draft)
    return (
      <>
        <DraftStyleControls key={draft.prompt} ai={ai} draft={draft} />
        <PromptForm
          typed={ai.typedTexts.get('change')}
          onType={(text) => void ai.typedTexts.set('change', text)}
          placeholder={t('Describe a change')}
          button={t('Change it')}
          required
          onSubmit={(prompt) => void ai.changeDraft(prompt)}
        />
      </>
    )
  return (
    <PromptForm
      typed={ai.typedTexts.get('first-draft')}
      onType={(text) => void ai.typedTexts.set('first-draft', text)}
      placeholder={t('Describe a screen, such as “A pricing page for a bakery”')}
      button={t('Make it')}
      required
      onSubmit={(prompt) => void ai.firstDraft(prompt, library)}
    >
      <Select
        label={t('Library')}
        value={library}
        options={[
          { value: 'auto', label: t('Automatic') },
          '-' as const,
          ...KITS.map(({ id, label }) => ({ value: id, label: t(label) })),
        ]}
        onChange={setLibrary}
      />
    </PromptForm>
  )
}

function useFontFamilies(): FontFamilyGroup[] {
  const [families, setFamilies] = useState<FontFamilyGroup[]>([])
  useEffect(() => {
    // The list can arrive after the controls are unmounted; the cleanup clears this flag so that
    // it isn't stored then.
    let isHere = true
    void fonts.listFamilies().then((found) => isHere && setFamilies(found))
    return () => {
      isHere = false
    }
  }, [])
  return families
}

/**
 * The `style` state is taken from `draft` only on mount. The parent uses the prompt as the key, so
 * a draft with another prompt gets new controls instead of the previous values.
 */
function DraftStyleControls({ ai, draft }: { ai: AiActionsController; draft: DraftSession }) {
  const t = useT()
  const families = useFontFamilies()
  // the style that the controls show; the draft is updated a little later
  const [style, setStyle] = useState<DraftStyle>(draft.style)
  /**
   * Always contains the current `style`. `setFamily` needs it after waiting for a font, because the user may have moved
   * other controls while the font was loading.
   */
  const latest = useRef(style)
  const waiting = useRef<{ timer: ReturnType<typeof setTimeout>; style: DraftStyle } | null>(null)
  // The timer and the unmount cleanup call a copy of this function from an earlier render. It
  // therefore takes the style from the ref and not from the `style` state, which could be out of
  // date there.
  const settle = () => {
    if (!waiting.current) return
    clearTimeout(waiting.current.timer)
    const { style: last } = waiting.current
    // Cleared before the rebuild, so that a later call, such as the one on unmount, doesn't apply
    // the same style twice.
    waiting.current = null
    ai.restyleDraft({ style: last })
  }
  // apply the last change when the menu is closed; this has to be a layout effect, because it must run before the
  // draft's session ends
  useLayoutEffect(() => settle, [])

  const { themes } = kitById(draft.kit)
  const theme = themes.find(({ id }) => id === draft.theme) ?? themes[0]!
  const palette = style.mode === 'dark' ? theme.dark : theme.light
  const show = (next: DraftStyle) => {
    latest.current = next
    setStyle(next)
  }
  // Merges the patch into the newest style and restarts the wait. If the corners are set to 8 and
  // the spacing to 7 within 100 ms, the first timer is cancelled and one rebuild follows 250 ms
  // after the second change, with both values. A wait of 0 still uses the timer, so it replaces a
  // waiting rebuild and carries its changes along.
  const change = (patch: DraftStyle, wait = REBUILD_DELAY_MS) => {
    const next = { ...latest.current, ...patch }
    show(next)
    clearTimeout(waiting.current?.timer)
    waiting.current = { timer: setTimeout(settle, wait), style: next }
  }
  const setFamily = async (roles: readonly FontRole[], family: string) => {
    const styles = families.find((each) => each.family === family)?.styles ?? []
    const of = <Value,>(value: Value) => Object.fromEntries(roles.map((role) => [role, value]))
    // the font has to be loaded first, because the size of its characters affects the layout
    for (const role of roles) fonts.request(family, closestStyleName(styles, theme.fonts[role].style))
    await fonts.whenSettled()
    // `change` replaces `fonts` and `fontStyles` as a whole, so the other roles have to be copied
    // over; otherwise choosing a text font would discard a chosen title font.
    const { fonts: known, fontStyles } = latest.current
    change({ fonts: { ...known, ...of(family) }, fontStyles: { ...fontStyles, ...of(styles) } }, 0)
  }
  const fontField = (label: string, roles: readonly FontRole[]) => {
    const family = style.fonts?.[roles[0]!] ?? theme.fonts[roles[0]!].family
    // Until the list has loaded, or if it lacks this family, the family becomes an option of its
    // own, so that the current value has a matching entry.
    const known = families.some((each) => each.family === family)
    return (
      <LabelledField label={label}>
        <Select
          label={label}
          value={family}
          options={[
            ...(known ? [] : [{ value: family, label: family }]),
            ...families.map((each) => ({ value: each.family, label: each.family })),
          ]}
          onChange={(next) => void setFamily(roles, next)}
        />
      </LabelledField>
    )
  }
  return (
    <div className="ai-styling">
      {themes.length > 1 && (
        <div role="radiogroup" aria-label={t('Theme')} className="ai-themes">
          {themes.map((each) => (
            <ThemeButton
              key={each.id}
              theme={each}
              dark={style.mode === 'dark'}
              chosen={each === theme}
              onChoose={() => {
                // another theme resets the colour, corners and spacing to the theme's defaults
                const { primary, radius, spacing, ...kept } = style
                // `kept` simply lacks these keys. Setting them to undefined lets a spread over an
                // older style overwrite them, which missing keys wouldn't do.
                const cleared = { primary: undefined, radius: undefined, spacing: undefined }
                // `style` already includes the changes that were waiting. If their timer still
                // ran, it would bring back the old colour, corners and spacing after the reset.
                clearTimeout(waiting.current?.timer)
                waiting.current = null
                show(kept)
                ai.restyleDraft({ theme: each.id, style: { ...kept, ...cleared } })
              }}
            />
          ))}
        </div>
      )}
      <SegmentedControl
        fullWidth
        label={t('Appearance')}
        value={style.mode ?? 'light'}
        options={[
          { value: 'light', label: t('Light') },
          { value: 'dark', label: t('Dark') },
        ]}
        onChange={(mode) => change({ mode }, 0)}
      />
      <div className="ai-fields">
        <LabelledField label={t('Color')}>
          <ColorField
            opaque
            label={t('Color')}
            color={hexToRgba(style.primary ?? palette.primary)!}
            onChange={(color) => change({ primary: rgbToHex(color) })}
            onCancel={() => change({ primary: draft.style.primary })}
          />
        </LabelledField>
        <LabelledField label={t('Corners')}>
          <Slider
            label={t('Corners')}
            min={0}
            max={32}
            value={style.radius ?? theme.radius}
            onChange={(radius) => change({ radius })}
          />
        </LabelledField>
        <LabelledField label={t('Spacing')}>
          <Slider
            label={t('Spacing')}
            min={6}
            max={10}
            value={style.spacing ?? theme.spacing}
            onChange={(spacing) => change({ spacing })}
          />
        </LabelledField>
        {fontField(t('Title font'), ['title'])}
        {fontField(t('Text font'), ['body', 'label'])}
      </div>
    </div>
  )
}

const LabelledField = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="ai-field">
    <span aria-hidden>{label}</span>
    {children}
  </div>
)

interface ThemeButtonProps {
  theme: KitTheme
  dark: boolean
  chosen: boolean
  onChoose: () => void
}

/** A button with a small preview of a theme's colours and corners. */
function ThemeButton({ theme, dark, chosen, onChoose }: ThemeButtonProps) {
  const t = useT()
  const { background, surface, text, muted, primary } = dark ? theme.dark : theme.light
  // Scaled down for the preview and capped at 6: a theme radius of 12 gives 4, while 24 would give
  // 8 and becomes 6.
  const radius = Math.min(6, theme.radius / 3)
  return (
    <button type="button" role="radio" aria-checked={chosen} className="ai-theme" onClick={onChoose}>
      <svg viewBox="0 0 96 60" aria-hidden>
        <rect width="96" height="60" fill={background} />
        <rect x="10" y="10" width="44" height="6" rx="1" fill={text} />
        <rect x="10" y="20" width="30" height="3" rx="1" fill={muted} />
        <rect x="10" y="28" width="22" height="8" rx={radius} fill={primary} />
        <rect x="62" y="10" width="24" height="26" rx={radius} fill={surface} />
        <rect x="10" y="42" width="76" height="30" rx={radius} fill={surface} />
      </svg>
      <span>{t(theme.label)}</span>
    </button>
  )
}
