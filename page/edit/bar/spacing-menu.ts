// The editing bar's menu of line spacing, room after paragraphs, letter spacing and indents.
import type { BlockSpacing } from '../../../engine/editing/editing-types'
import { app } from '../../core/app'
import type { IconName } from '../../core/controls/icons'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { applySpacing } from '../text/formatting'
import { editState } from '../tool/state'

/**
 * Each row names the BlockSpacing field that its values go into. Line spacing is a multiple, while
 * the others are in points: at 72 to the inch, 18 is ¼ inch. A negative indent is a hanging one.
 */
const SPACINGS: [label: string, IconName, keyof BlockSpacing, [label: string, value: number][]][] =
  [
    [
      'Line spacing',
      'between-horizontal-start',
      'lead',
      [
        ['Single', 1],
        ['1.15', 1.15],
        ['1.5', 1.5],
        ['Double', 2]
      ]
    ],
    [
      'Room after each paragraph',
      'pilcrow',
      'paraSpace',
      [
        ['None', 0],
        ['6 pt', 6],
        ['12 pt', 12],
        ['18 pt', 18]
      ]
    ],
    [
      'Letter spacing',
      'text-cursor-input',
      'tracking',
      [
        ['Tighter (−0.5 pt)', -0.5],
        ['Normal', 0],
        ['Wider (+0.5 pt)', 0.5],
        ['Wide (+1 pt)', 1],
        ['Widest (+2 pt)', 2]
      ]
    ],
    [
      'Indent',
      'list-indent-increase',
      'indent',
      [
        ['None', 0],
        ['First line, ¼ inch', 18],
        ['First line, ½ inch', 36],
        ['Hanging, ¼ inch', -18],
        ['Hanging, ½ inch', -36]
      ]
    ]
  ]

/**
 * The ticks show the spacing of the text being edited when the menu opens; without such text
 * nothing is ticked. An unset field counts as 0, which ticks "None" or "Normal" but no line
 * spacing. Values within 0.01 count as equal, so 1.153 still ticks 1.15.
 */
export function spacingMenu(doc: Doc, x: number, y: number, button?: Element): void {
  const edit = editState.editing
  const items = SPACINGS.map(([label, icon, field, choices]) => ({
    label,
    icon,
    sub: choices.map(([label, value]) => ({
      label,
      checked: !!edit && Math.abs((edit[field] ?? 0) - value) < 0.01,
      // Only the chosen field is passed on: picking "Double" sends { lead: 2 }.
      run: () => attempt(() => applySpacing(doc, { [field]: value }))
    }))
  }))
  app.openMenu(x, y, items, button)
}
