/**
 * An external tool server that runs as a command. Its tool `end` ends the process, so that a new one without any
 * sessions must be started.
 */
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'

const server = new McpServer({ name: 'notes', version: '1' })
const answer = (text) => ({ content: [{ type: 'text', text }] })
server.registerTool('read_notes', { description: 'Reads the notes.' }, () =>
  answer(`Notes of ${process.pid}`),
)
server.registerTool('end', { description: 'Ends.' }, () => {
  setTimeout(() => process.exit(0), 50)
  return answer('Bye')
})
console.log('a line that is no message')
await server.connect(new StdioServerTransport())
