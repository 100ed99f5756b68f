import { CodeBlock, Dialog, useT } from '../../../design/index.ts'
import declarations from '../../plugins/interface/vuzir.d.ts?raw'

const GLOBAL_DECLARATIONS = `
/** These are there without an import. */
declare global {
  const vuzir: PluginApi
  /** The text of the manifest's \`ui\` file; one of several by its name in \`__uiFiles__\`. */
  const __html__: string
  const __uiFiles__: Readonly<Record<string, string>>
}
`

/**
 * Shows the plugin API as TypeScript declarations. Authors can save them in their plugin's folder, so that their code
 * editor suggests the API's names.
 */
export default function ApiDialog({ onClose }: { onClose: () => void }) {
  const t = useT()
  return (
    <Dialog open size="large" title={t('Plugin API')} onClose={onClose}>
      <div className="plugin-api">
        <p>{t('Save this as vuzir.d.ts in your plugin’s folder, and your code editor knows the API.')}</p>
        <CodeBlock code={declarations.slice(declarations.indexOf('export ')) + GLOBAL_DECLARATIONS} />
      </div>
    </Dialog>
  )
}
