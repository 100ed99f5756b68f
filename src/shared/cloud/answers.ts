/**
 * Hotels, trains and cafés answer every call with the page on which one logs in to their network, and say that all went
 * well. The service sends applications no pages: such an answer is as good as none.
 */
export const isPage = ({ headers }: Pick<Response, 'headers'>): boolean =>
  /^text\/html\b/i.test(headers.get('content-type') ?? '')

/** What an answer of the service says; null where it says nothing. Fails for what isn't the service's. */
export async function saidIn(answer: Response): Promise<unknown> {
  const text = await answer.text()
  return text ? JSON.parse(text) : null
}
