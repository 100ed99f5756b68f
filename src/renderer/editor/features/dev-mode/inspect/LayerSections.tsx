import type { ComponentInfo } from '../../../../../../engine/index.ts'
import type { InspectInput } from '../../../../../shared/dev/inspection.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import { isExportAllowed } from '../../../controller/permissions.ts'
import type { CodeSettings } from '../code/CodeLanguageMenu.tsx'
import { CodeConnectSection } from '../connect/CodeConnectSection.tsx'
import { AnnotationsSection } from './AnnotationsSection.tsx'
import { AssetsSection } from './AssetsSection.tsx'
import { ComponentSection } from './ComponentSection.tsx'
import { ExportSection } from './ExportSection.tsx'
import { LayerProperties } from './LayerProperties.tsx'
import { LinksSection } from './LinksSection.tsx'
import { ColorsSection, EffectsSection, TypographySection } from './StyleSections.tsx'

interface LayerSectionsProps {
  id: string
  input: InspectInput
  info: ComponentInfo | null
  settings: CodeSettings
  /** Whether the user is adding a link, for example to code or a ticket. */
  adding: boolean
  onAdding: (adding: boolean) => void
}

/**
 * All sections with information about a layer. They are shown in Dev Mode's right panel, and in the preview that people
 * with a link to the file see.
 */
export function LayerSections({ id, input, info, settings, adding, onAdding }: LayerSectionsProps) {
  const ed = useEditor()
  const exports = useUi(() => isExportAllowed(ed))
  return (
    <>
      <CodeConnectSection key={`connect ${id}`} id={id} info={info} />
      <AnnotationsSection input={input} />
      <ComponentSection info={info} />
      <LinksSection key={`links ${id}`} id={id} info={info} adding={adding} onAdding={onAdding} />
      <LayerProperties input={input} settings={settings} />
      <ColorsSection input={input} />
      <TypographySection input={input} />
      <EffectsSection input={input} />
      {exports && (
        <>
          <AssetsSection id={id} />
          <ExportSection key={id} input={input} />
        </>
      )}
    </>
  )
}
