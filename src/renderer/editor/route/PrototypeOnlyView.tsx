import { useEffect, useMemo, useState } from 'react'
import { createErrorResult } from '../../../shared/agents/tool-call.ts'
import { parseOpenIntent } from '../../../shared/shared-link.ts'
import type { SharedFileState } from '../../../shared/store/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { isWebVisitor } from '../../account/web-session.ts'
import { ToastHost, TooltipManager } from '../../design/index.ts'
import { useAccessErrorToasts } from '../../present/access-messages.ts'
import { PresentationView } from '../../present/PresentationView.tsx'
import { SharePrototypeDialog } from '../../present/SharePrototypeDialog.tsx'
import { createStorePresentationSource } from '../../present/store-source.ts'
import { getAgentsApi } from '../agents/chats/api.ts'
import { fonts } from '../fonts/index.ts'
import { noteOpeningStep } from './opening-steps.ts'
import { editorBridge } from './spare-page.ts'

/**
 * Returns whether the user may only play the file's prototype, and keeps this up to date. For viewers, this is null
 * until the service has reported their rights. For all others it is false from the start.
 */
export function useIsPrototypeOnly(fileKey: string | null): boolean | null {
  const [answer, setAnswer] = useState<{ fileKey: string; only: boolean | null } | null>(null)
  useEffect(() => {
    if (!fileKey) return
    let wanted = true
    const setOnly = (only: boolean | null) =>
      wanted &&
      setAnswer((last) => (last?.fileKey === fileKey && last.only === only ? last : { fileKey, only }))
    const { multiplayer } = getStoreClient()
    let isTold = false
    const applyState = ({ shared, prototypeOnly }: SharedFileState) => {
      if (!shared || prototypeOnly === undefined) return
      isTold = true
      setOnly(prototypeOnly)
    }
    const stop = multiplayer.watch(({ fileKey: key, state }) => {
      if (key === fileKey) applyState(state)
    })
    const requestRights = async () => {
      // the request fails if there is no cloud service, and then no file is shared
      const state = await multiplayer.fileState(fileKey).catch(() => null)
      if (!state) return
      applyState(state)
      if (!state.shared || state.role !== 'viewer' || isTold) return
      setOnly(null)
      // if the service can't be reached, show no more than the prototype
      const only = await multiplayer.fileInfo(fileKey).then(
        ({ access }) => access.prototypeOnly,
        () => true,
      )
      if (!isTold) setOnly(only)
    }
    void requestRights()
    return () => {
      wanted = false
      stop()
    }
  }, [fileKey])
  return answer?.fileKey === fileKey ? answer.only : false
}

/**
 * Returns the id of the screen that the user's link points to, or null if it points to none. Undefined until this is
 * known.
 */
function useLinkedScreenId(fileKey: string): string | null | undefined {
  const [screen, setScreen] = useState<string | null | undefined>(
    // in a plain browser, the link is the page's own URL
    () => (editorBridge() ? undefined : (parseOpenIntent(location.href).nodeId ?? null)),
  )
  useEffect(() => {
    if (!editorBridge()) return
    getStoreClient()
      .multiplayer.takeOpenIntent(fileKey)
      .then(
        (intent) => setScreen(intent?.nodeId ?? null),
        () => setScreen(null),
      )
  }, [fileKey])
  return screen
}

/** Shown instead of the editor to people who may play the file's prototype, but not open the file. */
export function PrototypeOnlyView({ fileKey }: { fileKey: string }) {
  const source = useMemo(() => createStorePresentationSource(fileKey), [fileKey])
  const screen = useLinkedScreenId(fileKey)
  useAccessErrorToasts(fileKey)
  const [shared, setShared] = useState<{ screen: string | null } | null>(null)
  useEffect(() => noteOpeningStep('ready'), [])
  // respond to agents with an error, otherwise they would wait for the document until their tool call times out
  useEffect(
    () =>
      getAgentsApi()?.onToolCall(() =>
        createErrorResult(
          "The owner may only play this file's prototype: nothing in it can be read or changed.",
        ),
      ),
    [],
  )
  return (
    <>
      {screen !== undefined && (
        <PresentationView
          source={source}
          node={screen ?? undefined}
          fonts={fonts}
          onShare={isWebVisitor() ? undefined : (screen) => setShared({ screen })}
        />
      )}
      {shared && (
        <SharePrototypeDialog fileKey={fileKey} nodeId={shared.screen} onClose={() => setShared(null)} />
      )}
      <TooltipManager />
      <ToastHost />
    </>
  )
}
