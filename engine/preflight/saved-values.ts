// Following a parameter of the graphics state that the content walker doesn't keep, through q and Q.
import type { ContentScanner } from '../content/content-scanner'
import type { Content } from '../content/content-walker'

/**
 * Gives the function to call with every operation and the value that it sets, if any. It answers the
 * value in force; undefined while the content hasn't set one itself.
 */
export function follower<Value>() {
  const stacks = new WeakMap<Content, (Value | undefined)[]>()
  return ({ op }: ContentScanner, content: Content, value?: Value): Value | undefined => {
    const stack = stacks.get(content) ?? [undefined]
    stacks.set(content, stack)
    if (op === 'q') stack.push(stack.at(-1))
    else if (op === 'Q' && stack.length > 1) stack.pop()
    else if (value !== undefined) stack[stack.length - 1] = value
    return stack.at(-1)
  }
}
