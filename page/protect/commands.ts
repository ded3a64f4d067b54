// Commands for passwords, encryption for certificates, redaction and hidden information.
import './passwords/commands'
import './recipients/commands'
import './redaction/commands'
import './sanitizing/commands'
import './signatures/commands'
import './signing/commands'
