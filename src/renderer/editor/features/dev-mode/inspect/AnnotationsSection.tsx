import type { InspectInput } from '../../../../../shared/dev/inspection.ts'
import { formatAnnotations } from '../../../../../shared/dev/notes.ts'
import { tx } from '../../../../../shared/i18n/index.ts'
import { PanelSection, useT } from '../../../../design/index.ts'

/** Shows the annotations that designers have added to a layer. */
export function AnnotationsSection({ input }: { input: InspectInput }) {
  const t = useT()
  const notes = formatAnnotations(input.node)
  if (!notes.length) return null
  return (
    <PanelSection title={t('Annotations')}>
      {notes.map(({ text, properties }, i) => (
        // Annotations have no id that could be used as the key.
        <div key={i} className="dev-note">
          {text && <p>{text}</p>}
          {properties.map(({ label, value }) => (
            <dl key={label}>
              <dt>{tx('paint', label)}</dt>
              <dd>{value}</dd>
            </dl>
          ))}
        </div>
      ))}
    </PanelSection>
  )
}
