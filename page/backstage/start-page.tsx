// What the window shows while no document is open.
import { app } from '../core/app'
import { RecentList } from './recent-list'
import { START_TILES, TaskTiles } from './tiles'
import './start-page.css'

/**
 * The greeting is worked out from the computer's local hour on each render, so it changes only
 * when the page is drawn again.
 */
export function StartPage() {
  return (
    <div class="start-page">
      <div class="start-content">
        <h1>{greeting(new Date().getHours())}</h1>
        <p>
          Open a PDF to read, comment on, fill in, sign, edit or convert it. You can also drop files
          on this window.
        </p>
        <TaskTiles tasks={START_TILES} />
        <RecentList />
      </div>
    </div>
  )
}

/**
 * The name appears only with `nameSet` and a non-empty `author`, cut at the first space: "Ann Lee"
 * at 13 gives "Good afternoon, Ann".
 */
function greeting(hour: number): string {
  const { nameSet, author } = app.settings
  const name = nameSet && author ? `, ${author.split(' ')[0]}` : ''
  if (hour < 12) return `Good morning${name}`
  return hour < 18 ? `Good afternoon${name}` : `Good evening${name}`
}
