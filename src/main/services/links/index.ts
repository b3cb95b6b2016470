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
export { withOpenAddresses } from './openLinks.ts'
