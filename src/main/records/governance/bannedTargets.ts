/** Targets that no agent may ever use. A pattern may match anywhere in a host name or an application's id. */
export const BANNED_COMPUTER_USE_PATTERNS: readonly RegExp[] = [
  /bank/i,
  /password.?manager/i,
  /password.?vault/i,

  // Payment and transfer
  /paypal\./i,
  /venmo\.com/i,
  /cashapp\.com/i,
  /cash\.app/i,
  /zelle(pay)?\.com/i,
  /stripe\.com/i,
  /square(up)?\.com/i,
  /braintree(payments|gateway)?\.com/i,
  /klarna\./i,
  /afterpay\.com/i,
  /affirm\.com/i,

  // Banks
  /chase\.com/i,
  /wellsfargo\.com/i,
  /bankofamerica\.com/i,
  /citi(bank)?\.com/i,
  /capitalone\.com/i,
  /usbank\.com/i,
  /tdbank\.com/i,
  /pnc\.com/i,
  /regions\.com/i,
  /suntrust\.com/i,
  /ally\.com/i,

  // Brokerages
  /robinhood\.com/i,
  /schwab\.com/i,
  /fidelity\.com/i,
  /vanguard\.com/i,
  /etrade\.com/i,
  /tdameritrade\.com/i,
  /merrilledge\.com/i,
  /interactivebrokers\.com/i,

  // Cryptocurrency exchanges
  /coinbase\.com/i,
  /binance\.com/i,
  /kraken\.com/i,
  /crypto\.com/i,
  /gemini\.com/i,
  /ftx\.com/i,

  // Password managers; newer versions of the first carry its domain as their application id
  /1password\.|com\.1password/i,
  /lastpass\./i,
  /bitwarden\./i,
  /dashlane\./i,
  /com\.agilebits\.onepassword/i,
  /com\.lastpass/i,
  /com\.bitwarden/i,
  /com\.dashlane/i,
  /net\.macpass/i,
  // Those that systems bring along
  /com\.apple\.(passwords|keychainaccess)/i,
  /^(?:keychain access|credential manager)\b/i,
  // Password managers by their names, which is all that Windows tells
  /^(?:1password|lastpass|bitwarden|dashlane)\b/i,
]

/** The same targets by name, as window titles show them. */
const NAMES =
  /\b(PayPal|Venmo|Cash App|Zelle|Stripe|Klarna|Afterpay|Affirm|Wells Fargo|Chase|Citi|Capital One|PNC|Robinhood|Schwab|Fidelity|Vanguard|E\*?TRADE|TD Ameritrade|Merrill|Interactive Brokers|Coinbase|Binance|Kraken|1Password|LastPass|Bitwarden|Dashlane|Keychain Access|Credential Manager)\b/

/** Whether a window's title names a banned target. This is used for browsers that tell nothing else. */
export const isBannedTitle = (title: string): boolean =>
  NAMES.test(title) || isConstitutionallyBannedTarget(title)

export const isConstitutionallyBannedTarget = (target: string): boolean =>
  BANNED_COMPUTER_USE_PATTERNS.some(pattern => pattern.test(target))
