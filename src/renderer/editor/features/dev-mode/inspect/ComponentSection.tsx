/*
 * Lists what a developer needs to recreate a component or instance in code: the main component's
 * name, the variant values and then the other properties, each as a value that can be copied.
 */
import type { ComponentInfo } from '../../../../../../engine/index.ts'
import { PanelSection, useT } from '../../../../design/index.ts'
import { componentName } from '../../../components/read-components.ts'
import { useEditor } from '../../../controller/hooks.ts'
import { CopyableValue } from '../copy-buttons.tsx'

/** Shows an instance's main component and property values, or a component's properties with their default values. */
export function ComponentSection({ info }: { info: ComponentInfo | null }) {
  const t = useT()
  const ed = useEditor()
  // Kinds that end in `_SUBLAYER` are treated like layers without component info, so the whole
  // section disappears for them.
  if (!info || info.kind === 'NONE' || info.kind.endsWith('_SUBLAYER')) return null
  const { kind, main, variantProperties = {}, properties } = info
  const instance = kind === 'INSTANCE' || kind === 'NESTED_INSTANCE'
  return (
    <PanelSection title={instance ? t('Instance') : t('Component')}>
      {main && <CopyableValue label={t('Main component')} value={main.name} copy={main.name} />}
      {Object.entries(variantProperties).map(([name, value]) => (
        <CopyableValue key={name} label={name} value={value} copy={`${name}=${value}`} />
      ))}
      {properties
        .filter(({ type }) => type !== 'VARIANT' && type !== 'SLOT')
        .map(({ id, name, type, value, defaultValue }) => {
          // `??` skips only null and undefined, so a property set to false shows "false" even if
          // its default is true.
          const plain = String(value ?? defaultValue ?? '')
          // The value of a swap property identifies a component, so its name is shown instead.
          const text = type === 'INSTANCE_SWAP' ? (componentName(ed, plain) ?? '') : plain
          return <CopyableValue key={id} label={name} value={text} copy={text} />
        })}
    </PanelSection>
  )
}
