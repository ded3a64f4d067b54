// Commands for paper, print colours and the copies that print shops and archives ask for.
import './colour/commands'
import './paper/commands'
import './preflight/commands'
