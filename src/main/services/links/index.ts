export {
  addressesByStrangers,
  addressesIn,
  hasStrayAddress,
  isSpellable,
  leadsInside,
  linesWithinChoice,
  sitesChosen,
  strayAddresses,
  userNamedHost,
} from './addresses.ts'
export { withOpenAddresses } from './openLinks.ts'
