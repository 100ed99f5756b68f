/** The words that the main process and the tab strip share about tabs. */
export type TabKind = 'file' | 'prototype' | 'new-tab' | 'developer'
export type TabStatus = 'loading' | 'ready' | 'crashed' | 'unresponsive' | 'discarded'

export const GROUP_COLORS = ['blue', 'red', 'yellow', 'green', 'purple', 'pink', 'persimmon', 'grey'] as const
export type GroupColor = (typeof GROUP_COLORS)[number]

export const GROUP_COLOR_NAMES: Record<GroupColor, string> = {
  blue: 'Blue',
  red: 'Red',
  yellow: 'Yellow',
  green: 'Green',
  purple: 'Purple',
  pink: 'Pink',
  persimmon: 'Persimmon',
  grey: 'Grey',
}

/** The id of Home in front, which is no tab of the list. */
export const HOME = 'home'
