import { useEffect } from 'react'
import { errorResult } from '../../../shared/agents/tool-call.ts'
import type { Block } from '../../../shared/store/index.ts'
import { FileBlocked } from '../../account/FileBlocked.tsx'
import { agentsBackend } from '../agents/chats/api.ts'
import { editorBridge } from './adoption.ts'
import { mark } from './marks.ts'

/** All that stands in a tab whose file is closed to its person. */
export function ClosedFile(props: Block & { fileKey: string }) {
  useEffect(() => {
    mark('ready')
    editorBridge()?.tab.report({ status: 'ready' })
    // agents would wait for its layers until their time is over
    return agentsBackend()?.onToolCall(() =>
      errorResult('This file is closed to its owner for now: nothing in it can be read or changed.'),
    )
  }, [])
  return <FileBlocked {...props} />
}
