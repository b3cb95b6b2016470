import type { InferenceSession, SessionHandler, Tensor } from 'onnxruntime-web'

/** A message to the thread that runs the models. Without values, the page no longer needs a model. */
export type Request = { readonly model: Uint8Array } | { readonly id: number; readonly values?: Values }

export type Answer = { readonly error: string } | { readonly value: Opened | Values }

type Description = 'inputNames' | 'outputNames' | 'inputMetadata' | 'outputMetadata'

export interface Opened extends Pick<InferenceSession, Description> {
  readonly id: number
}

/** Tensors by name. They can't be sent themselves, so these are the values to make them from. */
export type Values = Readonly<Record<string, readonly [Tensor.Type, Tensor.DataType, readonly number[]]>>

export const pack = (tensors: SessionHandler.ReturnType): Values =>
  Object.fromEntries(
    Object.entries(tensors as Record<string, Tensor>).map(([name, { type, data, dims }]) => [
      name,
      [type, data, dims],
    ]),
  )

export const unpack = (Kind: typeof Tensor, values: Values): Record<string, Tensor> =>
  Object.fromEntries(Object.entries(values).map(([name, made]) => [name, new Kind(...made)]))
