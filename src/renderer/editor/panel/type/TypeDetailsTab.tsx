/*
 * Offers the underline's offset and thickness and a switch for each listed OpenType feature. What
 * the font supports comes from info, while the current state comes from the summary of the
 * selected text. Edits that depend on the old value work run by run, so that differently formatted
 * parts keep their differences. Labels measure themselves after rendering to mark those that wrap.
 */
import { useLayoutEffect, useRef, useState } from 'react'
import { isMixed, type Mixed, Switch, tooltipProps, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { FormRows } from '../Form.tsx'
import { cancelScrub } from '../handlers.ts'
import { idsOf } from '../mixed.ts'
import {
  FEATURES,
  featureKey,
  featureListsAfterToggle,
  isOnByDefault,
  numberedFeatures,
} from './font-features.ts'
import { clampUnderlineMetric, type Metric, OFFSET_LIMITS, THICKNESS_LIMITS } from './text-metrics.ts'
import { type CharacterFormatting, createNumberHandlersPerRun, editSelectedTextRuns } from './text-runs.ts'
import { summaryValue, type TypeTabProps, useTextWriter } from './text-summary.ts'
import { UnderlineMetricField } from './UnderlineMetricField.tsx'

/**
 * Replaces a mixed value with a plain one where a calculation needs a definite value.
 */
const valueUnlessMixed = <Value,>(value: Value | Mixed, otherwise: Value): Value =>
  isMixed(value) ? otherwise : value

/** Tab of the type settings with the underline's settings and the font's OpenType features. */
export function TypeDetailsTab({ nodes, summary, info }: TypeTabProps) {
  const t = useT()
  const ed = useEditor()
  const write = useTextWriter(nodes)
  // With mixed sizes the underline fields calculate with 12, but the handlers per run prefer the
  // run's own font size.
  const size = valueUnlessMixed(summaryValue(summary, 'fontSize', 12), 12)
  const underlined = summaryValue<string>(summary, 'textDecoration', 'NONE') === 'UNDERLINE'
  // Without font info this set is empty, so every feature switch is off and disabled.
  const offered = new Set(info?.features)
  // Passes on the run's own lists of features turned on and off, with a missing list counting as
  // empty. The default matters because a feature that is on by default has to be turned off
  // explicitly. A toggle is a single finished change, hence final.
  const toggle = (tag: string, value: boolean, byDefault: boolean, label: string) =>
    editSelectedTextRuns(ed, label, { final: true }, idsOf(nodes), (letters) => ({
      ...featureListsAfterToggle(
        tag,
        value,
        byDefault,
        letters.toggledOnOTFeatures ?? [],
        letters.toggledOffOTFeatures ?? [],
      ),
    }))

  // The switch is on only if the summary gives exactly true and the font has the feature, so a
  // mixed state shows as off.
  const feature = (tag: string, label: string) => (
    <div key={tag} className="feature-row">
      <FeatureLabel label={label} applicable={offered.has(tag)} why />
      <Switch
        label={label}
        checked={summaryValue(summary, featureKey(tag), isOnByDefault(tag)) === true && offered.has(tag)}
        disabled={!offered.has(tag)}
        onChange={(next) => toggle(tag, next, isOnByDefault(tag), label)}
      />
    </div>
  )
  // The tag liga passes the filter even if the font lacks it; its row then appears dimmed and
  // disabled.
  const group = (name: 'letters' | 'numbers', title: string) => (
    <section className="feature-group" aria-label={t(title)}>
      <h3>{t(title)}</h3>
      {FEATURES.filter((each) => each.group === name && (offered.has(each.tag) || each.tag === 'liga')).map(
        ({ tag, label }) => feature(tag, t(label)),
      )}
    </section>
  )
  const sets = numberedFeatures(info?.features ?? [])
  // Builds the field for one underline setting, with the limits and the font's own value that
  // belong to it.
  const metric = (field: 'textUnderlineOffset' | 'textDecorationThickness', label: string) => {
    const limits = field === 'textUnderlineOffset' ? OFFSET_LIMITS : THICKNESS_LIMITS
    const autoEm = field === 'textUnderlineOffset' ? info?.underlineOffset : info?.underlineThickness
    // Returns the offset or thickness of the underline in the unit in which it is stored. If the font determines the
    // value, returns it in percent of the font size.
    const own = (letters: CharacterFormatting) => {
      const set = letters[field] as Metric | undefined
      return set && set.units !== 'RAW' ? set : { value: (autoEm ?? 0) * 100, units: 'PERCENT' as const }
    }
    return (
      <UnderlineMetricField
        label={label}
        limits={limits}
        value={summaryValue<Metric>(summary, field, null)}
        autoEm={autoEm}
        fontSize={size}
        onWrite={(next, change) => write({ [field]: next }, label, change)}
        onCancel={() => cancelScrub(ed)}
        each={createNumberHandlersPerRun(
          ed,
          label,
          idsOf(nodes),
          (letters) => own(letters).value,
          (value, letters) => ({
            [field]: clampUnderlineMetric({ ...own(letters), value }, limits, letters.fontSize ?? size),
          }),
        )}
      />
    )
  }
  // The numbers heading needs at least one offered feature, or it would stand above an empty
  // group. For numbered features the digits after the two letters become the number in the label:
  // ss03 gives stylistic set 3.
  return (
    <>
      {underlined && (
        <FormRows data-labels="wide">
          {metric('textUnderlineOffset', 'Underline offset')}
          {metric('textDecorationThickness', 'Thickness')}
        </FormRows>
      )}
      {group('letters', 'Letterforms')}
      {FEATURES.some(({ tag, group: at }) => at === 'numbers' && offered.has(tag)) &&
        group('numbers', 'Numbers')}
      {sets.length > 0 && (
        <section className="feature-group" aria-label={t('Character variants')}>
          <h3>{t('Character variants')}</h3>
          {sets.map((tag) =>
            feature(
              tag,
              tag.startsWith('ss')
                ? t('Stylistic set {n}', { n: Number(tag.slice(2)) })
                : t('Character variant {n}', { n: Number(tag.slice(2)) }),
            ),
          )}
        </section>
      )}
    </>
  )
}

/**
 * In pixels, since it is compared with offsetHeight; a taller label has wrapped.
 */
const ONE_LINE_HEIGHT = 20

function FeatureLabel({ label, applicable, why }: { label: string; applicable: boolean; why?: boolean }) {
  const t = useT()
  const text = useRef<HTMLSpanElement>(null)
  const [wrapped, setWrapped] = useState(false)
  // A layout effect runs before the browser paints, so the label doesn't first flash in its
  // unwrapped look.
  useLayoutEffect(() => setWrapped((text.current?.offsetHeight ?? 0) > ONE_LINE_HEIGHT), [label])
  return (
    <span
      ref={text}
      className="feature-label"
      data-wrapped={wrapped ? '' : undefined}
      data-dim={applicable ? undefined : ''}
      {...(!applicable && why && tooltipProps(t('Not applicable for selected text')))}
    >
      {label}
    </span>
  )
}
