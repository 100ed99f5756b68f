import { useEffect, useMemo, useState } from 'react'
import { errorResult } from '../../../shared/agents/tool-call.ts'
import { intentFromLink } from '../../../shared/shared-link.ts'
import type { Together } from '../../../shared/store/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { isWebVisitor } from '../../account/web-session.ts'
import { ToastHost, TooltipManager } from '../../design/index.ts'
import { PresentationView } from '../../present/PresentationView.tsx'
import { SharePrototypeDialog } from '../../present/SharePrototypeDialog.tsx'
import { useSharedNews } from '../../present/shared-news.ts'
import { storePresentationSource } from '../../present/store-source.ts'
import { agentsBackend } from '../agents/chats/api.ts'
import { fonts } from '../fonts/index.ts'
import { editorBridge } from './adoption.ts'
import { mark } from './marks.ts'

/**
 * Whether this person may only play the file, now and whenever that changes. Null while a viewer's rights are asked for;
 * everybody else edits at once.
 */
export function usePrototypeOnly(fileKey: string | null): boolean | null {
  const [answer, setAnswer] = useState<{ fileKey: string; only: boolean | null } | null>(null)
  useEffect(() => {
    if (!fileKey) return
    let wanted = true
    const say = (only: boolean | null) =>
      wanted &&
      setAnswer((last) => (last?.fileKey === fileKey && last.only === only ? last : { fileKey, only }))
    const { multiplayer } = getStoreClient()
    let isTold = false
    const take = ({ shared, prototypeOnly }: Together) => {
      if (!shared || prototypeOnly === undefined) return
      isTold = true
      say(prototypeOnly)
    }
    const stop = multiplayer.watch(({ fileKey: key, state }) => {
      if (key === fileKey) take(state)
    })
    const ask = async () => {
      // nobody shares files where there is no such service
      const state = await multiplayer.fileState(fileKey).catch(() => null)
      if (!state) return
      take(state)
      if (!state.shared || state.role !== 'viewer' || isTold) return
      say(null)
      // who can't be asked opens nothing
      const only = await multiplayer.fileInfo(fileKey).then(
        ({ access }) => access.prototypeOnly,
        () => true,
      )
      if (!isTold) say(only)
    }
    void ask()
    return () => {
      wanted = false
      stop()
    }
  }, [fileKey])
  return answer?.fileKey === fileKey ? answer.only : false
}

/** The screen that the link leads to by which somebody opened the file; undefined while nobody knows. */
function useLinkedScreen(fileKey: string): string | null | undefined {
  const [screen, setScreen] = useState<string | null | undefined>(
    // a browser's page has its link in its address
    () => (editorBridge() ? undefined : (intentFromLink(location.href).nodeId ?? null)),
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

/** All that somebody sees who was given a prototype and not its file. */
export function PrototypeOnly({ fileKey }: { fileKey: string }) {
  const source = useMemo(() => storePresentationSource(fileKey), [fileKey])
  const screen = useLinkedScreen(fileKey)
  useSharedNews(fileKey)
  const [shared, setShared] = useState<{ screen: string | null } | null>(null)
  useEffect(() => mark('ready'), [])
  // agents would wait for its layers until their time is over
  useEffect(
    () =>
      agentsBackend()?.onToolCall(() =>
        errorResult("The owner may only play this file's prototype: nothing in it can be read or changed."),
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
