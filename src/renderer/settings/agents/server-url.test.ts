import { expect, test } from 'vitest'
import { addUrlScheme } from './server-url.ts'

test.each([
  [' localhost:8080/v1 ', 'http://localhost:8080/v1'],
  ['127.0.0.1:1234', 'http://127.0.0.1:1234'],
  // API keys are sent to this URL: a host that only begins with "localhost" is remote and must use https
  ['localhost.example.com/v1', 'https://localhost.example.com/v1'],
  ['mcp.example.com/mcp', 'https://mcp.example.com/mcp'],
  ['HTTP://example.com', 'HTTP://example.com'],
  ['file:///etc/passwd', 'file:///etc/passwd'],
  ['', ''],
])('completes the typed address “%s” to “%s”', (text, address) => expect(addUrlScheme(text)).toBe(address))
