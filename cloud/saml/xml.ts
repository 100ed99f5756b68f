import { DOMParser } from '@xmldom/xmldom'

export type Element = globalThis.Element

/**
 * The root of a document from outside; null for what is none. A document with a DOCTYPE is never read: it could name
 * files of this computer, or grow without end.
 */
export function readXml(text: string): Element | 'doctype' | null {
  if (/<!(DOCTYPE|ENTITY)/i.test(text)) return 'doctype'
  let isBroken = false
  const fail = () => {
    isBroken = true
  }
  const parser = new DOMParser({ errorHandler: { warning: () => {}, error: fail, fatalError: fail } })
  const root = text.trim() ? parser.parseFromString(text.trim(), 'text/xml')?.documentElement : null
  return isBroken ? null : (root ?? null)
}

export const childrenOf = (parent: Element, namespace: string, name: string): Element[] =>
  Array.from(parent.childNodes).filter(
    (node): node is Element =>
      (node as Element).localName === name && (node as Element).namespaceURI === namespace,
  )
