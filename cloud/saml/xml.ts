import { DOMParser } from '@xmldom/xmldom'

export type Element = globalThis.Element

/** Such a document is never read: it could name files of this computer, or grow without end. */
export const hasDoctype = (text: string): boolean => /<!(DOCTYPE|ENTITY)/i.test(text)

/** The root of a document from outside; null for what is none. */
export function readXml(text: string): Element | null {
  if (hasDoctype(text)) return null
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
