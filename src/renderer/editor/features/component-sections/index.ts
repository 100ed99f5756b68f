import { InstanceTextProperty } from '../../panel/components/BindButton.tsx'
import { ComponentBlock } from '../../panel/components/ComponentBlock.tsx'
import { InstanceHeader } from '../../panel/components/InstanceHeader.tsx'
import type { Feature } from '../../registry.ts'

/** Components and instances in the Design tab. */
export const feature: Feature = {
  panel: {
    'header.instance': InstanceHeader,
    'header.component': ComponentBlock,
    'instance-text': InstanceTextProperty,
  },
}
