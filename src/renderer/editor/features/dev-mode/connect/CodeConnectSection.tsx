/*
 * Shows the code snippets that connect a component to its counterpart in a codebase. A hook builds
 * the snippets from the engine and the stored mappings, and builds them again when the layer or
 * document changes, when the connections change, or when the user retries. The section decides
 * from the result whether to render nothing, a hint, a failure with a retry button, or one
 * snippet. If there are several, tabs choose between them by label, and the chosen label is kept
 * on the device, so it also applies to other components.
 */
import { useEffect, useState } from 'react'
import type { ComponentInfo } from '../../../../../../engine/index.ts'
import { parseHttpLink } from '../../../../../shared/dev/panel/links.ts'
import { Button, copyTextWithToast, IconButton, PanelSection, Tabs, useT } from '../../../../design/index.ts'
import { readDeviceValue, writeDeviceValue } from '../../../../device-storage.ts'
import { templates } from '../../../../machine/templates/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import {
  type CodeConnectSnippet,
  codeConnectTargetOf,
  createCodeConnectSnippets,
} from '../../../inspect/code-connect.ts'
import { followLink } from '../../../links/follow-link.ts'
import { canEditDevResources } from '../state.ts'
import { useViewerDoc } from '../viewer-doc.ts'
import './connect.css'

const LABEL_KEY = 'dev-connect-label'
const CONNECTABLE_KINDS = new Set<ComponentInfo['kind']>([
  'INSTANCE',
  'NESTED_INSTANCE',
  'COMPONENT',
  'VARIANT',
  'COMPONENT_SET',
])

/**
 * Loads the code snippets that show how to use a component in the developers' own code. `snippets` is null while
 * loading.
 */
function useCodeSnippets(ed: EditorController, layerId: string, isEnabled: boolean) {
  const doc = useViewerDoc()
  const { devMode, fileKey = null } = ed.source
  const [snippets, setSnippets] = useState<readonly CodeConnectSnippet[] | null>(null)
  const [failed, setFailed] = useState(false)
  // The number has no meaning of its own. Raising it reruns the loading effect below, both when
  // connections change and when the user retries.
  const [round, setRound] = useState(0)
  useEffect(
    () => devMode?.onChange((what) => what === 'codeConnect' && setRound((now) => now + 1)),
    [devMode],
  )
  useEffect(() => {
    if (!devMode || !isEnabled) return
    let current = true
    // Wraps the lookup to record a failure on the way, then throws the error again so that the
    // snippet builder still sees it. The failure is therefore known even if the builder copes with
    // the error and returns a list.
    const mappings = (key: string) =>
      devMode.mappings(key).catch((error) => {
        // The code 'unavailable' doesn't count as a failure, so it doesn't bring up the retry
        // message.
        if (current && error.code !== 'unavailable') setFailed(true)
        throw error
      })
    // Only the failure is cleared here. The previous snippets stay in place until the new ones
    // arrive, so `snippets` is null only before the first load has ended.
    setFailed(false)
    createCodeConnectSnippets(ed.engine, layerId, { fileKey, mappings, templates }).then(
      (found) => current && setSnippets(found),
      () => current && setSnippets([]),
    )
    // After a change of layer or an unmount, a slow earlier load must not overwrite the newer
    // result, so its callbacks check this flag.
    return () => {
      current = false
    }
  }, [ed, devMode, fileKey, layerId, doc, round, isEnabled])
  return { snippets, failed, again: () => setRound(round + 1) }
}

function NotStarted() {
  const t = useT()
  return <span className="dev-quiet">{t('Not started')}</span>
}

/** Shows how the component is used in the developers' own codebase. */
export function CodeConnectSection({ id, info }: { id: string; info: ComponentInfo | null }) {
  const t = useT()
  const ed = useEditor()
  // For other kinds, or without component info, the hook loads nothing and `snippets` stays null.
  // That is why this is tested before `snippets` further down.
  const isMapped = !!info && CONNECTABLE_KINDS.has(info.kind)
  const { snippets, failed, again } = useCodeSnippets(ed, id, isMapped)
  const [label, setLabel] = useState(() => readDeviceValue(LABEL_KEY))
  const mayKeep = useUi(() => canEditDevResources(ed))
  if (!ed.source.devMode) return null
  const { isPreview = false } = ed.ui.get()
  // In a preview the section appears only once there is a snippet to show, without "Not started"
  // or a hint.
  if (isPreview && (!isMapped || !snippets?.length)) return null
  if (!isMapped) return <PanelSection title={t('Code Connect')} empty actions={<NotStarted />} />
  if (!snippets) return null

  const { fileKey = null } = ed.source
  const target = codeConnectTargetOf(ed.engine, id, info, fileKey)
  const explore = !isPreview && info.kind !== 'COMPONENT_SET' && (
    <Button onClick={() => ed.ui.set({ playground: id })}>{t('Explore component behavior')}</Button>
  )
  // Connections can be edited only in the file that holds the component. Without a target the
  // comparison is undefined against a string or null, which is false, so the assertion in the
  // handler holds. The dialog opens on the last of the target's node ids.
  const connect = mayKeep && target?.fileKey === fileKey && (
    <Button onClick={() => ed.ui.set({ codeConnect: { focus: target!.nodeIds.slice(-1) } })}>
      {snippets.length ? t('Edit connections') : t('Connect components')}
    </Button>
  )
  // If this component has no snippet with the remembered label, the first one is shown. With an
  // empty list the result is undefined, which leads to the hint below.
  const snippet = snippets.find((each) => each.label === label) ?? snippets[0]
  if (failed || !snippet)
    return (
      <PanelSection title={t('Code Connect')} actions={!failed && <NotStarted />}>
        {failed ? (
          <div className="dev-failed" role="alert">
            <p>{t("The component's code couldn't be loaded.")}</p>
            <Button onClick={again}>{t('Retry')}</Button>
          </div>
        ) : (
          <>
            <p className="dev-hint">
              {t(
                'Publish components to a library, then you can connect them to your codebase with Code Connect.',
              )}
            </p>
            <div className="dev-actions">
              {connect}
              {explore}
            </div>
          </>
        )}
      </PanelSection>
    )
  const { code, component, source, error, origin } = snippet
  // A source that isn't a web link, such as an import path, is shown as plain text instead of a
  // button.
  const address = source && parseHttpLink(source)
  return (
    <PanelSection
      title={t('Code Connect')}
      actions={
        !error && (
          <IconButton icon="24.copy.small" label={t('Copy')} onClick={() => void copyTextWithToast(code)} />
        )
      }
    >
      {snippets.length > 1 && (
        <Tabs
          label={t('Code Connect languages')}
          value={snippet.label}
          tabs={snippets.map((each) => ({ value: each.label, label: each.label }))}
          onChange={(next) => {
            setLabel(next)
            writeDeviceValue(LABEL_KEY, next)
          }}
        />
      )}
      {(component || source) && (
        <p className="dev-connect-from">
          {component}
          {component && source && ' · '}
          {address ? (
            <button type="button" onClick={() => followLink(ed, { kind: 'url', url: address })}>
              {source}
            </button>
          ) : (
            source
          )}
        </p>
      )}
      {error ? (
        <div className="dev-connect-error" role="alert">
          <strong>{error.type}</strong>
          <p>{error.message}</p>
        </div>
      ) : (
        <pre className="dev-snippet">
          {snippet.segments.map((segment, i) =>
            'text' in segment ? (
              segment.text
            ) : 'pill' in segment ? (
              <button key={i} type="button" onClick={() => ed.engine.setSelection([segment.nodeId])}>
                {segment.pill}
              </button>
            ) : (
              <em key={i}>{segment.error}</em>
            ),
          )}
        </pre>
      )}
      {origin === 'ui' && <p className="dev-hint">{t('Generated from properties')}</p>}
      <div className="dev-actions">
        {connect}
        {explore}
      </div>
    </PanelSection>
  )
}
