// Commands that comment, mark, draw, measure and attach.
import './tools/commands'
import './review/commands'
import './media/commands'
import './attachments/commands'
