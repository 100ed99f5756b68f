/*
 * Shows the colors, typography and effects of the inspected layer as values that can be copied.
 * Each section derives its rows from the same inspection input with a shared helper, and holds no
 * state. A section returns null when it doesn't apply, so a caller can render all of them without
 * checking the layer first.
 */
import type { InspectInput } from '../../../../../shared/dev/inspection.ts'
import { effectRows, fillAndStrokeGroups, typographyRows } from '../../../../../shared/dev/panel/rows.ts'
import { isText } from '../../../../../shared/document/layer-kinds.ts'
import { tx } from '../../../../../shared/i18n/index.ts'
import { PanelSection, useT } from '../../../../design/index.ts'
import { CopyableValue, CopyButton } from '../copy-buttons.tsx'

interface StyleProps {
  input: InspectInput
}

/**
 * Rows are keyed by their position, which stays unique even if two paints have equal values.
 */
export function ColorsSection({ input }: StyleProps) {
  const t = useT()
  const groups = fillAndStrokeGroups(input)
  if (!groups.length) return null
  return (
    <PanelSection title={t('Colors')}>
      {groups.map(({ title, about, rows }) => (
        <div key={title} className="dev-group">
          <h3>
            {tx('paint', title)}
            {about && ` · ${about}`}
          </h3>
          {rows.map((row, i) => (
            <CopyableValue key={i} {...row} />
          ))}
        </div>
      ))}
    </PanelSection>
  )
}

export function TypographySection({ input }: StyleProps) {
  const t = useT()
  const { node, styles } = input
  if (!isText(node.type)) return null
  const rows = typographyRows(input)
  // This relies on the order of the rows: the first supplies the font and the second the weight.
  // If `typographyRows` changes its order, the summary line below shows the wrong values.
  const [font, weight] = rows
  const words = node.textData?.characters
  return (
    <PanelSection title={t('Typography')}>
      <p className="dev-type">
        {styles.text && <strong>{styles.text}</strong>}
        {font?.copy} · {weight?.detail}
      </p>
      {rows.map(({ label, ...row }) => (
        <CopyableValue key={label} {...row} label={label && t(label)} />
      ))}
      {words && (
        <div className="dev-group">
          <h3>{t('Content')}</h3>
          <CopyButton text={words} className="dev-content">
            {words}
          </CopyButton>
        </div>
      )}
    </PanelSection>
  )
}

export function EffectsSection({ input }: StyleProps) {
  const t = useT()
  // Unlike typography, this section doesn't look at the layer type. An empty list of rows is what
  // hides it, even if the input names an effect style.
  const rows = effectRows(input.node)
  if (!rows.length) return null
  return (
    <PanelSection title={t('Effects')}>
      {input.styles.effect && <h3 className="dev-style">{input.styles.effect}</h3>}
      {rows.map(({ label, ...row }, i) => (
        <CopyableValue key={i} {...row} label={label && t(label)} />
      ))}
    </PanelSection>
  )
}
