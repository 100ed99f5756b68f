/**
 * Handles requests from the test program that started the application: prepares answers to dialogs, runs commands and
 * reports the state.
 */
import type { Shell } from './shell.ts'

/**
 * A request from the test program. `answer` and `files` set in advance how the next questions and file dialogs are
 * answered.
 */
export type TestRequest =
  | { id: number; do: 'answer'; answers: string[] }
  | { id: number; do: 'files'; files: string[][] }
  | { id: number; do: 'asked' }
  | { id: number; do: 'state' }
  | { id: number; do: 'command'; command: string }
  | { id: number; do: 'quit' }
  | { id: number; do: 'close'; window: string }

export function handleTestRequests(shell: Shell) {
  if (!process.send) return
  process.on('message', async (request: TestRequest) => {
    process.send?.({ id: request.id, value: await runTestRequest(shell, request) })
  })
  // end when the test program ends, even if that happens early
  process.on('disconnect', () => void shell.platform.app.exit(0))
}

function runTestRequest(shell: Shell, request: TestRequest): unknown {
  const { questions, files, windows, menu, lifecycle, store } = shell
  switch (request.do) {
    case 'answer':
      return void questions.preparedAnswers.push(...request.answers)
    case 'files':
      return void files.preparedPaths.push(...request.files)
    case 'asked':
      return questions.askedQuestions
    case 'command':
      return menu.run(request.command, 'menu', null)
    case 'quit':
      return void lifecycle.quit()
    case 'close':
      return void windows.controllers.get(request.window)?.requestClose()
    case 'state':
      return {
        store: store.describeState(),
        front: windows.front?.id ?? null,
        welcome: shell.gate.isWelcoming,
        loading: shell.views
          .all()
          .filter(([{ state, loaded }]) => state === 'loading' || (state === 'live' && !loaded)).length,
        windows: [...windows.controllers.values()].map((window) => ({
          id: window.id,
          bounds: window.bounds,
          ...window.tabs.getDebugState(),
        })),
      }
  }
}
