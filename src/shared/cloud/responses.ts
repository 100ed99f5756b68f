/**
 * Whether a response is a web page and therefore not from the service. Public networks in hotels or trains
 * answer every request with their login page and status 200.
 */
export const isHtmlResponse = ({ headers }: Pick<Response, 'headers'>): boolean =>
  /^text\/html\b/i.test(headers.get('content-type') ?? '')

/** Parses the JSON body of a response. Returns null for an empty body, and throws if the body isn't JSON. */
export async function parseResponseBody(answer: Response): Promise<unknown> {
  const text = await answer.text()
  return text ? JSON.parse(text) : null
}
