// Commands for passwords, encryption for certificates, redaction, hidden information and signatures.
import './passwords/commands'
import './recipients/commands'
import './redaction/commands'
import './sanitizing/commands'
import './signatures/commands'
import './signing/commands'
