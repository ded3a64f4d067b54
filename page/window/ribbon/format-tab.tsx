// The ribbon's tab for the look of selected comments and comment tools. It isn't built yet: while it
// has no title, the ribbon leaves it out.

export function formatTitle(): string {
  return ''
}

export function FormatTab() {
  return null
}
