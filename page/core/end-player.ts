// Ending a player of sound or video that has its clip from memory.

/** Releases the clip's object URL. A player that is still loading would miss it, and report that, if it weren't emptied first. */
export function endPlayer(player: HTMLMediaElement): void {
  const url = player.src
  player.pause()
  player.removeAttribute('src')
  player.load()
  URL.revokeObjectURL(url)
}
