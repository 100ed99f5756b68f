import { DOMParser } from '@xmldom/xmldom'

export type Element = globalThis.Element

/**
 * Whether XML has a DOCTYPE or entities. Never parse such XML: it could include files of this server or expand without
 * limit.
 */
export const hasDoctype = (text: string): boolean => /<!(DOCTYPE|ENTITY)/i.test(text)

/**
 * Parses XML from an external source and returns its root element. Returns null if the XML is invalid or has a DOCTYPE.
 */
export function parseExternalXml(text: string): Element | null {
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
