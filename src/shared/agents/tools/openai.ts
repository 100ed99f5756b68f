import { TOOLS } from './index.ts'

/** The tools of our chats as model servers take them. */
export const openAiTools = (denied: readonly string[] = []) =>
  TOOLS.filter(({ name, only }) => only === undefined && !denied.includes(name)).map(
    ({ name, description, inputSchema }) => ({
      type: 'function' as const,
      function: { name, description, parameters: inputSchema },
    }),
  )
