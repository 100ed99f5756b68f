/*
 * Asks Claude Code one question outside any chat. The plan carries its own line parser, which
 * turns each printed line into a step: the model's name, a piece of the answer, or the final
 * result or error with the tokens used. The parser keeps nothing between lines, because the result
 * line contains the whole answer and the pieces serve only to show progress.
 */
import { isObject } from '../../../shared/json.ts'
import { findFailure } from './claude-code.ts'
import { effortArgument, modelArgument, parseTokenUsage, textOrEmpty } from './parsing.ts'
import type { CliSpec, Line, OneShotInput, OneShotPlan, OneShotStep } from './spec.ts'

/**
 * Builds the command line for a single question. The program gets no tools or servers, and doesn't store the
 * conversation.
 */
export function planClaudeOneShot(spec: CliSpec, input: OneShotInput): OneShotPlan {
  const { system, prompt, schema, images = [] } = input
  const model = modelArgument(spec, input.model)
  const effort = effortArgument(spec, input.effort)
  // The number of images decides both `--input-format` and the form of stdin. They must change
  // together, or the program would read JSON as a plain question or the reverse. Unlike in a chat
  // turn, the given system prompt replaces the program's own.
  return {
    args: [
      ...['-p', '--output-format', 'stream-json', '--verbose', '--include-partial-messages'],
      ...['--tools', '', '--strict-mcp-config', '--no-session-persistence', '--permission-mode', 'dontAsk'],
      ...['--system-prompt', system],
      ...(schema ? ['--json-schema', JSON.stringify(schema)] : []),
      ...(model ? ['--model', model] : []),
      ...(effort ? ['--effort', effort] : []),
      ...(images.length > 0 ? ['--input-format', 'stream-json'] : []),
    ],
    stdin: images.length > 0 ? createImageMessage(images, prompt) : prompt,
    line: parseOneShotLine,
  }
}

/**
 * Returns a single line, since the program reads one JSON message per line. Line breaks in the
 * prompt are escaped by `JSON.stringify` and don't split it. Every image is declared as PNG, so
 * `data` must be PNG in base64.
 */
function createImageMessage(images: readonly { data: string }[], prompt: string): string {
  const pictures = images.map(({ data }) => ({
    type: 'image',
    source: { type: 'base64', media_type: 'image/png', data },
  }))
  const message = { role: 'user', content: [...pictures, { type: 'text', text: prompt }] }
  return `${JSON.stringify({ type: 'user', message })}\n`
}

function parseOneShotLine(line: Line): OneShotStep {
  if (line.type === 'system' && line.subtype === 'init')
    return textOrEmpty(line.model) ? { model: textOrEmpty(line.model) } : {}
  if (line.type === 'stream_event') return parseContentDelta(isObject(line.event) ? line.event : {})
  if (line.type !== 'result') return {}
  // Read before the failure check, so that errors report their tokens as well.
  const usage = parseTokenUsage(line.usage)
  const spent = usage ? { usage } : {}
  const failure = findFailure(line)
  if (failure && 'signedOut' in failure)
    return {
      ...spent,
      error: 'Claude Code isn’t signed in on this computer. Sign in from Agent settings, then try again.',
    }
  if (failure) return { ...spent, error: failure.text ?? `Claude Code stopped (${failure.reason}).` }
  const json = line.structured_output
  // Compares with null instead of testing for truth, because `false`, `0` and an empty string are
  // valid answers to a schema.
  if (json != null) return { ...spent, json, result: JSON.stringify(json) }
  return { ...spent, result: textOrEmpty(line.result) }
}

function parseContentDelta({ type, delta }: Record<string, unknown>): OneShotStep {
  if (type !== 'content_block_delta' || !isObject(delta)) return {}
  // with a JSON schema, the response arrives in pieces of JSON text
  const words = delta.type === 'input_json_delta' ? textOrEmpty(delta.partial_json) : textOrEmpty(delta.text)
  return words ? { delta: words } : {}
}
