// The side pane with the current page's structure tree.
import { useEffect, useState } from 'preact/hooks'
import type { StructNode } from '../../../engine/types'
import { run } from '../../core/commands'
import { IconButton } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import { PaneHeader } from '../../viewer/panes/pane-header'
import { flattenTags, ROLE_NAMES } from './tag-names'
import './tags-pane.css'

/** Nodes above this depth begin unfolded. */
const OPEN_DEPTH = 3
/**
 * Counted in characters as shortened splits them, without the ellipsis.
 */
const LONGEST_DESCRIPTION = 60

/**
 * The tree is null while the page is being read and an empty list when there is nothing to show;
 * the pane tells these two states apart in its messages.
 */
export function TagsPane({ doc }: { doc: Doc }) {
  const { page } = doc.view
  const [tree, setTree] = useState<StructNode[] | null>(null)
  // Besides a change of page, a new doc.info or another newest entry on the undo stack reads the
  // tree again, so that edits to the document show up here.
  useEffect(() => {
    // Each run has its own flag. Without it, a slow answer for a page already left could replace
    // the tree of the page now shown.
    let isCurrent = true
    // Takes the former page's tree away at once, so that it does not stand under the new page
    // number while the engine works.
    setTree(null)
    // A failed call counts as an empty list, so the pane shows one of its messages for no tags
    // instead of staying at "Reading…".
    doc.engine
      .call('structTree', doc.id, page)
      .catch(() => [])
      .then(nodes => isCurrent && setTree(flattenTags(nodes)))
    return () => {
      isCurrent = false
    }
  }, [doc, page, doc.info, doc.undoStack.at(-1)])
  return (
    <>
      <PaneHeader title="Reading structure">
        <IconButton
          icon="accessibility"
          label="Accessibility check"
          onClick={() => run('a11y-check')}
        />
      </PaneHeader>
      <p class="tags-hint">Page {page + 1}, in the order screen readers read it.</p>
      {!tree && <p class="pane-empty">Reading…</p>}
      {tree?.length === 0 && (
        <p class="pane-empty">
          {doc.info?.tagged
            ? 'This page has no tags.'
            : 'This PDF has no tags, so screen readers have to guess the reading order. Make it again from the original program with accessibility tags turned on.'}
        </p>
      )}
      {!!tree?.length && (
        <nav class="tags" aria-label="Reading structure" key={page}>
          <TagList nodes={tree} depth={0} />
        </nav>
      )}
    </>
  )
}

/**
 * Calls TagNode, which calls this again one level deeper. Nodes have no identity of their own, so
 * their position is the key; the enclosing nav is keyed by page, which keeps folding from carrying
 * over to another page.
 */
function TagList({ nodes, depth }: { nodes: StructNode[]; depth: number }) {
  return (
    <ul>
      {nodes.map((node, at) => (
        <TagNode key={at} node={node} depth={depth} />
      ))}
    </ul>
  )
}

function TagNode({ node, depth }: { node: StructNode; depth: number }) {
  const { type, alt, title, lang, children } = node
  // The depth sets just the first state: depths 0 to 2 begin open and depth 3 begins folded. After
  // that, clicks decide.
  const [open, setOpen] = useState(depth < OPEN_DEPTH)
  const hasChildren = children.length > 0
  const content = (
    <>
      <i aria-hidden="true">{hasChildren && (open ? '▾' : '▸')}</i>
      <span>
        <b>{ROLE_NAMES.get(type) ?? (type || '?')}</b>
        {type === 'Figure' && (alt ? <bdi> “{shortened(alt)}”</bdi> : <em> no description</em>)}
        {title && <small translate={false}> {title}</small>}
        {lang && <small translate={false}> [{lang}]</small>}
      </span>
    </>
  )
  // Lists are indented by padding on the row itself: 6px at the root, 30px at depth 2.
  const indent = { paddingLeft: `${6 + 12 * depth}px` }
  return (
    <li>
      {hasChildren ? (
        <button
          type="button"
          class="tag"
          style={indent}
          aria-expanded={open}
          onClick={() => setOpen(!open)}
        >
          {content}
        </button>
      ) : (
        <div class="tag" style={indent}>
          {content}
        </div>
      )}
      {open && hasChildren && <TagList nodes={children} depth={depth + 1} />}
    </li>
  )
}

function shortened(text: string): string {
  // Spreading splits by code point, so the cut cannot leave half of a surrogate pair, as a cut by
  // string index could. A text of 60 characters stays whole; one of 61 keeps 60 and gets the
  // ellipsis.
  const characters = [...text]
  return characters.length > LONGEST_DESCRIPTION
    ? `${characters.slice(0, LONGEST_DESCRIPTION).join('')}…`
    : text
}
