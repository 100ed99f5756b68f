import { useEffect, useMemo, useState } from 'react'
import { getStoreClient } from '../../../store/page/index.ts'
import { ToastHost, TooltipManager } from '../../design/index.ts'
import { PresentationView } from '../../present/PresentationView.tsx'
import { SharePrototypeDialog } from '../../present/SharePrototypeDialog.tsx'
import { storePresentationSource } from '../../present/store-source.ts'
import { fonts } from '../fonts/index.ts'
import { mark } from './marks.ts'

/** Whether this person may only play the file. Null while a viewer's rights are asked for; everybody else edits at once. */
export function usePrototypeOnly(fileKey: string | null): boolean | null {
  const [answer, setAnswer] = useState<{ fileKey: string; only: boolean | null } | null>(null)
  useEffect(() => {
    if (!fileKey) return
    let wanted = true
    const say = (only: boolean | null) => wanted && setAnswer({ fileKey, only })
    const { multiplayer } = getStoreClient()
    const ask = async () => {
      const { shared, role } = await multiplayer.fileState(fileKey)
      if (!shared || role !== 'viewer') return
      say(null)
      const info = await multiplayer.fileInfo(fileKey)
      say(info.access.prototypeOnly === true)
    }
    ask().catch(() => say(false))
    return () => {
      wanted = false
    }
  }, [fileKey])
  return answer?.fileKey === fileKey ? answer.only : false
}

/** All that somebody sees who was given a prototype and not its file. */
export function PrototypeOnly({ fileKey }: { fileKey: string }) {
  const source = useMemo(() => storePresentationSource(fileKey), [fileKey])
  const [shared, setShared] = useState<{ screen: string | null } | null>(null)
  useEffect(() => mark('ready'), [])
  return (
    <>
      <PresentationView source={source} fonts={fonts} onShare={(screen) => setShared({ screen })} />
      {shared && (
        <SharePrototypeDialog fileKey={fileKey} nodeId={shared.screen} onClose={() => setShared(null)} />
      )}
      <TooltipManager />
      <ToastHost />
    </>
  )
}
