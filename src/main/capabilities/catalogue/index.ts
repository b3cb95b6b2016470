export { fillDeep, fillStr } from './fill.ts'
export { AUTO_DESCRIPTORS } from './generatedRows.ts'
export { DESCRIPTORS, getDescriptor, listControlIds, listDescriptors, MERGED } from './registry.ts'
export { missingScreen, screenToCome } from './screensToCome.ts'
export type {
  CapabilityDescriptor,
  CapabilityGate,
  CapabilityParams,
  CapabilityPlatform,
  DescriptorParam,
  DescriptorStep,
  EmitKind,
  ParamType,
  ReferenceType,
} from './types.ts'
