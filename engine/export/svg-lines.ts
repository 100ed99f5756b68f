import { type Attributes, blendStyle, formatTag } from './svg-markup.ts'

interface Group {
  attributes: Attributes
  written: boolean
}

const hasAttributes = ({ attributes }: Group): boolean => Object.values(attributes).some(Boolean)
/**
 * Whether a group only clips or names its content. On the canvas, layers in such a group can still blend with the
 * content behind the group.
 */
const letsContentBlend = ({ attributes: { id: _, 'clip-path': __, ...others } }: Group): boolean =>
  !Object.values(others).some(Boolean)

/** Collects the lines of an SVG file or mask, one element per line. A group is only written if it has content. */
export class SvgLines {
  readonly lines: string[] = []
  private readonly groups: Group[] = []
  /** For each open group, the additional outer group that has its blend mode. Null if there is none. */
  private readonly lifted: (Group | null)[] = []

  /** Whether the lines are shown in a group that isn't fully opaque. */
  constructor(private readonly isShownFaded = false) {}

  /**
   * Opens a group. In SVG, a group with a blend mode can't blend with anything outside the clipped groups around it. So
   * the clipped groups are closed, and opened again inside a new outer group that has the blend mode.
   */
  openGroup(attributes: Attributes, blendMode?: string): void {
    const style = blendStyle(blendMode)
    const { groups } = this
    const passing = style ? groups.findLastIndex((group) => !letsContentBlend(group)) + 1 : groups.length
    const clip = groups.findIndex((group, i) => i >= passing && group.attributes['clip-path'])
    const outer = clip < 0 ? null : { attributes: { style }, written: false }
    if (outer) {
      this.writeEndTags(clip)
      groups.splice(clip, 0, outer)
    }
    this.lifted.push(outer)
    groups.push({ attributes: style && !outer ? { ...attributes, style } : attributes, written: false })
  }

  /** Whether the next line is inside a group that isn't fully opaque. */
  get isFaded(): boolean {
    return this.isShownFaded || this.groups.some(({ attributes }) => !!attributes.opacity)
  }

  closeGroup(): void {
    const { groups } = this
    this.writeEndTags(groups.length - 1)
    groups.pop()
    const outer = this.lifted.pop()
    if (!outer) return
    this.writeEndTags(groups.indexOf(outer))
    groups.splice(groups.indexOf(outer), 1)
  }

  /** Writes the start tags of open groups that have had no content so far. Returns the index of the next line. */
  writePendingStartTags(): number {
    for (const group of this.groups) {
      if (group.written || !hasAttributes(group)) continue
      this.lines.push(formatTag('g', group.attributes, '>'))
      group.written = true
      // The group may be closed and written a second time, but its id must be unique.
      group.attributes = { ...group.attributes, id: false }
    }
    return this.lines.length
  }

  addLine(line: string): number {
    const at = this.writePendingStartTags()
    this.lines.push(line)
    return at
  }

  /**
   * Puts everything written so far into one group. Returns false if nothing is written yet, or if an open group has an
   * opacity, mask or other effect: closing it early would change how its content looks.
   */
  wrapInGroup(attributes: Attributes): boolean {
    const { groups, lines } = this
    if (lines.length === 0 || !groups.every(letsContentBlend)) return false
    this.writeEndTags(0)
    // The tags are added to existing lines, not as new lines, because other code refers to lines by their index.
    lines[0] = `${formatTag('g', attributes, '>')}\n${lines[0]}`
    lines[lines.length - 1] += '\n</g>'
    return true
  }

  private writeEndTags(first: number): void {
    for (const group of this.groups.slice(first)) {
      if (group.written) this.lines.push('</g>')
      group.written = false
    }
  }
}
