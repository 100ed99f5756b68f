/*
 * Feeds short texts, many of them malformed, to the parsers for markup, transforms, lengths,
 * colours, path data and style sheets, and compares what survives. Trees and paths are first
 * flattened to strings by `outline` and `walk`, so one comparison covers their whole structure.
 */
import { describe, expect, it } from 'vitest'
import { transformPoint } from '../geometry/matrix.ts'
import { parseCss } from './css.ts'
import { isSvgText } from './detect.ts'
import { parsePathData, splitPathData } from './path-data.ts'
import { parseColor, parseLength, parseTransform } from './values.ts'
import { parseXml, type XmlElement } from './xml.ts'

describe('markup', () => {
  const outline = ({ name, children }: XmlElement): string =>
    children.length ? `${name}(${children.map(outline).join(' ')})` : name

  // A closing tag also ends the elements still open inside it, a stray closing tag is ignored, and
  // a quoted ">" doesn't end its tag.
  it.each([
    ['<?xml?><!-- <a> --><x/><s:svg><g><a/></g><b/></s:svg>', 'svg(g(a) b)'],
    ['<svg><g><a></svg><b/>', 'svg(g(a))'],
    ['<svg></g><a t="1>2"/>< b/><c', 'svg(a)'],
    ['<html><svg/></html>', 'html(svg)'],
  ])('%s', (text, expected) => expect(outline(parseXml(text)!)).toBe(expected))

  it('reads quoted attributes, text and references, but no files to which entities refer', () => {
    const entities = '<!ENTITY a "old"><!ENTITY a \'&amp;b\'><!ENTITY file SYSTEM "file:///etc/passwd">'
    const root = parseXml(
      `<!ENTITY b "stray"><!DOCTYPE svg [${entities}]><svg x=1 href = 'h' xlink:href="&a;&b;&file;">` +
        '&#x41;&#65;&#X41;&#0;&#1114112;<g/>&lt;<![CDATA[&lt;]]></svg>',
    )!
    // The later declaration of `a` wins and its `&amp;` isn't decoded again. `b` is declared
    // outside the DOCTYPE, so its reference stays as text.
    expect(Object.fromEntries(root.attrs)).toEqual({ href: 'h', 'xlink:href': '&amp;b&b;&file;' })
    // 1114112 is one past the largest Unicode code point, so its reference stays unchanged.
    expect(root.text).toBe('AA&#X41;&#0;&#1114112;<&lt;')
  })

  it.each([
    ['\ufeff <?xml version="1.0"?><!-- a > b --><!DOCTYPE svg [<!ENTITY a "b">]>\n<SVG>', true],
    ['Use <svg> for icons', false],
    ['<html><svg>', false],
    ['<svgs>', false],
    ['<!---->'.repeat(2000), false],
  ])('tells a drawing from other text (%#)', (text, expected) => expect(isSvgText(text)).toBe(expected))
})

// The rightmost transform applies first: 1,1 is scaled to 2,2, then moved to 12,2. Unknown or
// unclosed calls and a matrix with four numbers change nothing.
it.each([
  ['rotate(90 10 10)', [20, 10], [10, 20]],
  ['translate(10), wobble(3) scale (2)', [1, 1], [12, 2]],
  ['matrix(2 0 0 2) Scale(3) scale(4', [1, 1], [1, 1]],
])('transform %s', (text, [x, y], expected) => {
  const point = transformPoint(parseTransform(text), x, y)
  expect([point.x, point.y]).toEqual(expected.map((value) => expect.closeTo(value)))
})

it('reads lengths, and always returns a valid number', () => {
  expect(
    ['2in', '3pt', '50%', '1e1', '1e999', 'auto', '4 5'].map((text) => parseLength(text, -1, 10)),
  ).toEqual([192, 4, 5, 10, -1, -1, -1])
  expect(parseLength('50%', 7)).toBe(7)
})

// The digit 8 doubles to 88, which is 136 / 255 = 8 / 15. Plain objects inherit `constructor`, so
// a careless name lookup would find it.
it.each([
  ['#F008', [1, 0, 0, 8 / 15]],
  ['rgba(300, 0, 0, 50%)', [1, 0, 0, 0.5]],
  [' Blue', [0, 0, 1, 1]],
  ['#12345', null],
  ['bad', null],
  ['constructor', null],
])('colour %s', (text, expected) => {
  const color = parseColor(text)
  expect(color && [color.r, color.g, color.b, color.a]).toEqual(expected)
})

describe('path data', () => {
  it('splits numbers and flags without spaces between them', () => {
    // After the radii and rotation, `0110` yields the flags 0 and 1, then the coordinate 10.
    expect([...splitPathData('M0.5.5-1e2a10 10 0 0110 10')]).toEqual([
      'M',
      0.5,
      0.5,
      -100,
      'a',
      10,
      10,
      0,
      0,
      1,
      10,
      10,
    ])
  })

  /** Returns the end points of all segments as text, with "~" in front of those of curves. */
  const walk = (text: string) =>
    parsePathData(text)
      .map(({ start, segs, closed }) => {
        const points = [{ p: start }, ...segs].map(
          (s) => `${'c1' in s ? '~' : ''}${Math.round(s.p.x)},${Math.round(s.p.y)}`,
        )
        return points.join(' ') + (closed ? ' z' : '')
      })
      .join(' | ')

  // An arc with the flag 2 is dropped, and one with a zero radius becomes a line. Radii of 1 can't
  // span 20, so they grow to 10 and the half turn needs two curves.
  it.each([
    ['m10 10 10 10 h5 v5', '10,10 20,20 25,20 25,25'],
    ['7 M0 0 L10 0 Z 3 3 L5 5 M9 9', '0,0 10,0 z | 0,0 5,5'],
    ['M0 0 C1 2 3 L4 4', '0,0 4,4'],
    ['M0 0 A5 5 0 2 0 9 9 0 5 0 0 0 8 8', '0,0 8,8'],
    ['M0 0 A10 10 0 0 1 10 10', '0,0 ~10,10'],
    ['M0 0 A1 1 0 0 1 20 0', '0,0 ~10,-10 ~20,0'],
  ])('%s', (text, expected) => expect(walk(text)).toBe(expected))
})

it('keeps the simple selectors of a style sheet', () => {
  const sheet =
    '@import "a.css"; .a.b, g .c, a:hover, #d.e {Fill: red !IMPORTANT; x} @media print { q{} *{} } /* p{} */ @x{'
  // Numbering starts at `n`, and dropped selectors use up no number.
  const rules = parseCss(sheet, { n: 5 })
  expect(rules.map(({ specificity, order }) => [specificity, order])).toEqual([
    [20, 5],
    [110, 6],
  ])
  expect([...rules[0].decls]).toEqual([['fill', 'red']])
})
