/*
 * Lets the user choose a code language that a plugin offers, and shows the code which that plugin
 * generates for a layer. The hook builds the list of languages, remembers the choice and owns the
 * runner. The component asks the same runner for code whenever the language or the inspected input
 * changes, then turns the returned blocks into sections of the code panel.
 */
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react'
import type { CodeSection, InspectInput } from '../../../../../shared/dev/inspection.ts'
import {
  type PluginLanguage,
  pluginLanguageId,
  splitCodeLines,
} from '../../../../../shared/dev/panel/code.ts'
import { useT } from '../../../../design/index.ts'
import { useEditor } from '../../../controller/hooks.ts'
import type { CodeBlock } from '../../../plugins/interface/vuzir.d.ts'
import { editorPluginsOf } from '../../plugins/plugins.ts'
import type { CodeSettings } from '../code/CodeLanguageMenu.tsx'
import { CodeSections } from '../code/CodeSections.tsx'
import { type GeneratedCode, PluginCodeRunner } from './plugin-code-runner.ts'
import { codeLanguagesOfPlugins } from './plugin-list.ts'

type PluginSettings = Pick<CodeSettings, 'plugins' | 'plugin' | 'onPlugin' | 'writer'>

/**
 * Returns the languages in which plugins can generate code, and the chosen one. The plugin of the chosen language runs
 * until the user chooses another language or closes the panel.
 */
export function usePluginLanguages(): PluginSettings {
  const ed = useEditor()
  const service = editorPluginsOf(ed)
  const { development, organization } = useSyncExternalStore(service.subscribe, service.get)
  const plugins = useMemo(
    () => codeLanguagesOfPlugins([...development, ...organization], service.manifestOf),
    [service, development, organization],
  )
  // Only the id of the choice is kept, because the language objects are made anew when the list of
  // plugins changes. If the chosen language is no longer in the list, the choice falls back to
  // null.
  const [picked, setPicked] = useState<string | null>(null)
  const plugin = plugins.find((each) => pluginLanguageId(each) === picked) ?? null
  const writer = useMemo(() => new PluginCodeRunner(ed), [ed])
  // The cleanup stops the plugin when the language changes and when the panel closes. React runs
  // the cleanups of an update before its new effects, so a newly requested plugin isn't stopped by
  // this.
  useEffect(() => () => writer.stop(), [writer, plugin])
  return { plugins, plugin, writer, onPlugin: (next) => setPicked(next && pluginLanguageId(next)) }
}

const LANGUAGES: readonly string[] = ['css', 'html', 'swift', 'kotlin', 'xml']

/**
 * Matches the language without regard to case and falls back to HTML: "CSS" becomes "css", while
 * "Rust" becomes "html".
 */
function codeSectionOf({ title, code, language }: CodeBlock): CodeSection {
  const known = language.toLowerCase()
  return {
    name: title,
    language: LANGUAGES.includes(known) ? (known as CodeSection['language']) : 'html',
    lines: splitCodeLines(code),
  }
}

interface PluginCodeProps {
  input: InspectInput
  language: PluginLanguage
  writer: PluginCodeRunner
}

/** Shows the code that a plugin generates for a layer. */
export function PluginCode({ input, language, writer }: PluginCodeProps) {
  const t = useT()
  const [written, setWritten] = useState<GeneratedCode | null>(null)
  useEffect(() => {
    // Answers can arrive out of order. Only the latest request may set the state, so slow code for
    // an earlier layer can't replace newer code.
    let current = true
    void writer.generateLayerCode(language, input.node.guid!).then((answer) => {
      if (current) setWritten(answer)
    })
    return () => {
      current = false
    }
  }, [writer, language, input])
  // Null only until the first answer. Later requests leave the previous code in place until theirs
  // arrives.
  if (!written) return <p className="dev-hint">{t('Generating code…')}</p>
  if ('error' in written)
    return (
      <div className="dev-failed" role="alert">
        <strong>{language.pluginName}</strong>
        <p>{t(written.error)}</p>
      </div>
    )
  if (written.blocks.length === 0) return <p className="dev-hint">{t('No code for this layer.')}</p>
  return <CodeSections layer={input.node.guid!} sections={written.blocks.map(codeSectionOf)} />
}
