export {
  addProvider,
  addressProblem,
  draftFor,
  lacksKey,
  type ProviderDraft,
  testProvider,
} from './draft.ts'
export { AddressField, KeyField, ModelField, VendorField } from './fields.tsx'
export { PIPELINE_VENDORS, SETTINGS_VENDORS, type VendorChoice, vendorChoice } from './vendors.ts'
