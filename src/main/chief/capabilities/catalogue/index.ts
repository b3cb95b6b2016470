export { fillDeep, fillStr } from './fill.ts'
export { effectOfCapability, getDescriptor, isSingleControl, listDescriptors } from './registry.ts'
export type {
  CapabilityDescriptor,
  CapabilityEffect,
  CapabilityParams,
  DescriptorParam,
  DescriptorStep,
  EmitKind,
  ParamType,
  ReferenceType,
} from './types.ts'
