/*
 * Carries tool calls from the main connection to the page's handler and sends each result back
 * under the call's `reqId`. Calls that arrive without a handler wait in `held` and run in order of
 * arrival once one subscribes. A drop message removes a waiting call or aborts a running one.
 */
import type { AgentToolCalls } from '../../shared/agents/calls.ts'
import { createErrorResult, type PageToolCall, type PageToolResult } from '../../shared/agents/tool-call.ts'
import type { MainConnection } from './main-connection.ts'

type Run = Parameters<AgentToolCalls['onToolCall']>[0]

export const createAgentMembers = (connection: MainConnection): AgentToolCalls => ({
  onToolCall: createToolCallSubscriber(connection),
})

/**
 * Passes tool calls of agents to the page. An agent can use a file that it has just opened, so calls are kept until the
 * page is ready to handle them.
 */
function createToolCallSubscriber(connection: MainConnection): AgentToolCalls['onToolCall'] {
  let handler: Run | null = null
  let held: PageToolCall[] = []
  const running = new Map<number, AbortController>()

  async function answer(call: PageToolCall, run: Run) {
    const dropped = new AbortController()
    running.set(call.reqId, dropped)
    // Starting inside `then` turns a synchronous throw of `run` into an error result too, so the
    // call still gets an answer.
    const result = await Promise.resolve()
      .then(() => run(call, dropped.signal))
      .catch(createErrorResult)
    running.delete(call.reqId)
    // A dropped call gets no answer, even if its handler ignored the signal and finished.
    if (dropped.signal.aborted) return
    const { content, isError, touched, files } = result
    const told: PageToolResult = { reqId: call.reqId, content, isError: isError === true }
    connection.notify('agents:tool-result', { ...told, ...(touched && { touched }), ...(files && { files }) })
  }

  connection.onPush('agents:tool-call', (call: PageToolCall) => {
    if (handler) void answer(call, handler)
    else held.push(call)
  })
  connection.onPush('agents:tool-drop', ({ reqId }: { reqId: number }) => {
    held = held.filter((call) => call.reqId !== reqId)
    running.get(reqId)?.abort()
  })
  return (run) => {
    handler = run
    const waiting = held
    held = []
    for (const call of waiting) void answer(call, run)
    return () => {
      // A late unsubscribe of an earlier handler must not remove the one that replaced it.
      if (handler === run) handler = null
    }
  }
}
