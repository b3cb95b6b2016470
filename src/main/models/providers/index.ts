export { forgetHostOfKey, hostOfKey, noteKeyWorks } from './keyHosts.ts'
export {
  addProvider,
  correctTypes,
  countProviders,
  getProvider,
  listProviders,
  listRemovedProviders,
  removeProvider,
  reorderProviders,
  updateProvider,
} from './records.ts'
export { forgetRefusal, isRefusing, noteRefusal, refusalOfProvider } from './refusals.ts'
export { ANTHROPIC_VENDORS, LOCAL_VENDORS, PROVIDER_DISPLAY_NAMES, providerType } from './vendors.ts'
