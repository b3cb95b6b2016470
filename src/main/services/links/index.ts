export {
  addressesByStrangers,
  addressesIn,
  hasStrayAddress,
  isSpellable,
  leadsInside,
  linesWithinChoice,
  sitesChosen,
  strayAddresses,
} from './addresses.ts'
export { mailsIn } from './mails.ts'
export { withOpenAddresses } from './openLinks.ts'
