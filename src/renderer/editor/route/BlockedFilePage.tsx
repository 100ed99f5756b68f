import { useEffect } from 'react'
import { createErrorResult } from '../../../shared/agents/tool-call.ts'
import type { AccessRejection } from '../../../shared/store/index.ts'
import { FileBlocked } from '../../account/FileBlocked.tsx'
import { getAgentsApi } from '../agents/chats/api.ts'
import { noteOpeningStep } from './opening-steps.ts'
import { editorBridge } from './spare-page.ts'

/** Shown instead of the editor while the user isn't allowed to open the file. */
export function BlockedFilePage(props: AccessRejection & { fileKey: string }) {
  useEffect(() => {
    noteOpeningStep('ready')
    editorBridge()?.tab.report({ status: 'ready' })
    // respond to agents with an error, otherwise they would wait for the document until their tool call times out
    return getAgentsApi()?.onToolCall(() =>
      createErrorResult('This file is closed to its owner for now: nothing in it can be read or changed.'),
    )
  }, [])
  return <FileBlocked {...props} />
}
