/*
 * Lets the user choose the language, plugin, unit and scale for the code shown. The settings
 * belong to the caller: a chosen menu entry is resolved to one kind of choice and reported through
 * the matching callback. The choice of a scale opens a dialog instead. The dialog edits a draft of
 * the units and reports it after a pause in typing, or when it closes.
 */
import { useEffect, useRef, useState } from 'react'
import type { CodeLanguage } from '../../../../../shared/dev/inspection.ts'
import {
  type CodeMenuEntry,
  codeMenuEntries,
  LANGUAGE_NAME,
  NATIVE_SCALES,
  nearestNativeScale,
  normalizeCssScale,
  type PluginLanguage,
  resolveCodeMenuChoice,
  scaleDescription,
} from '../../../../../shared/dev/panel/code.ts'
import { UNITS_OF_LANGUAGE, type UnitSettings } from '../../../../../shared/dev/units.ts'
import {
  Button,
  Checkbox,
  Dialog,
  Icon,
  MenuButton,
  type MenuEntry,
  NumericInput,
  Select,
  useT,
} from '../../../../design/index.ts'
import type { PluginCodeRunner } from '../plugins/plugin-code-runner.ts'
import './code.css'

export interface CodeSettings {
  language: CodeLanguage
  units: UnitSettings
  plugins: readonly PluginLanguage[]
  /** The plugin that generates the code, if one was chosen instead of a built-in language. */
  plugin: PluginLanguage | null
  /** Runs plugins that generate code. */
  writer: PluginCodeRunner | null
  onLanguage: (language: CodeLanguage) => void
  onUnits: (units: UnitSettings) => void
  onPlugin: (plugin: PluginLanguage | null) => void
}

/** Menu for the language and the unit in which code is shown. */
export function CodeLanguageMenu(settings: CodeSettings) {
  const t = useT()
  const { language, units, plugin } = settings
  const [scaling, setScaling] = useState(false)
  // A chosen plugin takes precedence over the language, which keeps its value meanwhile. The
  // button then leaves out the unit too.
  const name = plugin?.label ?? LANGUAGE_NAME[language]
  // Translates an entry and, by calling itself, the entries of its submenu. The separator has to
  // be handled first, because it is a string and the `in` operator throws on strings.
  const inWords = (entry: CodeMenuEntry): MenuEntry => {
    if (entry === '-') return entry
    if ('header' in entry) return { header: t(entry.header) }
    const { items, ...item } = entry
    // The names of languages and plugins have no translation, so `t` returns them unchanged.
    return { ...item, label: t(item.label), ...(items && { items: items.map(inWords) }) }
  }
  const choose = (id: string) => {
    const choice = resolveCodeMenuChoice(id, settings)
    // This check must come before those with `in`, because 'scale' is a string. An id that
    // resolves to nothing changes nothing.
    if (choice === 'scale') return setScaling(true)
    if (!choice) return
    if ('units' in choice) return settings.onUnits(choice.units)
    if ('plugin' in choice) return settings.onPlugin(choice.plugin)
    // Remove the plugin as well. Otherwise it would still take precedence, and the button would go
    // on showing the plugin's name.
    settings.onPlugin(null)
    settings.onLanguage(choice.language)
  }
  return (
    <>
      <MenuButton
        className="dev-language"
        label={t('Code language: {codeLanguage}', { codeLanguage: name })}
        align="end"
        entries={() => codeMenuEntries(settings).map(inWords)}
        onSelect={choose}
      >
        {name}
        {!plugin && <small>{units.unit[language]}</small>}
        <Icon name="16.chevron.down" />
      </MenuButton>
      {scaling && (
        <UnitScaleDialog
          language={language}
          units={units}
          onUnits={settings.onUnits}
          onClose={() => setScaling(false)}
        />
      )}
    </>
  )
}

/**
 * The wait starts again with each change, so several quick changes are reported once, with the
 * last value.
 */
const SEND_DELAY_MS = 250
const LANGUAGES = (Object.keys(UNITS_OF_LANGUAGE) as CodeLanguage[]).map((value) => ({
  value,
  label: LANGUAGE_NAME[value],
}))

interface UnitScaleProps extends Pick<CodeSettings, 'units' | 'onUnits'> {
  language: CodeLanguage
  onClose: () => void
}

/**
 * `first` is just the language selected at the start. Choosing another one here changes which
 * scale is edited, but not the language in which the code is shown.
 */
function UnitScaleDialog({ language: first, units, onUnits, onClose }: UnitScaleProps) {
  const t = useT()
  const [language, setLanguage] = useState(first)
  // The draft starts as the same object as `units`, and each edit creates a new one. That is why
  // `send` can detect a change by comparing the objects themselves.
  const [draft, setDraft] = useState(units)
  // The effect that runs on closing keeps the `send` function of the first render. Without this
  // ref, it would compare the initial draft with the initial units, find them equal, and lose the
  // last change.
  const latest = useRef({ draft, units, onUnits })
  latest.current = { draft, units, onUnits }
  const send = () => {
    const { draft, units, onUnits } = latest.current
    if (draft !== units) onUnits(draft)
  }
  // This also runs when the dialog opens, but `send` then finds an unchanged draft and reports
  // nothing.
  useEffect(() => {
    const timer = setTimeout(send, SEND_DELAY_MS)
    return () => clearTimeout(timer)
  }, [draft])
  // Changes are sent after a short delay. If the dialog closes before that, send the last one immediately.
  useEffect(() => send, [])
  // Replaces the factor of the selected language and keeps those of the others.
  const scale = (value: number) => setDraft({ ...draft, scale: { ...draft.scale, [language]: value } })
  return (
    <Dialog
      title={t('Unit scale')}
      open
      onClose={onClose}
      footer={
        <Button variant="primary" onClick={onClose}>
          {t('Done')}
        </Button>
      }
    >
      <div className="dev-scale">
        <Select label={t('Code language')} value={language} options={LANGUAGES} onChange={setLanguage} />
        {language === 'css' ? (
          <NumericInput
            label={t('Inspection scale factor')}
            value={draft.scale.css}
            min={0.1}
            max={1000}
            precision={2}
            onChange={(value) => scale(normalizeCssScale(value))}
          />
        ) : (
          <Select
            label={t('Scale factor')}
            value={nearestNativeScale(draft.scale[language])}
            options={NATIVE_SCALES}
            onChange={scale}
          />
        )}
        <p className="dev-hint">{t(scaleDescription(language))}</p>
        {language === 'css' && (
          <Checkbox
            label={t('Only apply rem on text')}
            checked={draft.remOnText}
            onChange={(remOnText) => setDraft({ ...draft, remOnText })}
          />
        )}
      </div>
    </Dialog>
  )
}
