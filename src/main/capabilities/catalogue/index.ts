export { fillDeep, fillStr } from './fill.ts'
export { getDescriptor, listDescriptors } from './registry.ts'
export type {
  CapabilityDescriptor,
  CapabilityParams,
  DescriptorParam,
  DescriptorStep,
  EmitKind,
  ParamType,
  ReferenceType,
} from './types.ts'
