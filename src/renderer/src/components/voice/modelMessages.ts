import type { InferenceSession, SessionHandler, Tensor } from 'onnxruntime-web'

/** What a page asks of the thread that runs its models. Without values, it has no more use for a model. */
export type Request = { readonly model: Uint8Array } | { readonly id: number; readonly values?: Values }

export type Answer = { readonly error: string } | { readonly value: Opened | Values }

type Description = 'inputNames' | 'outputNames' | 'inputMetadata' | 'outputMetadata'

export interface Opened extends Pick<InferenceSession, Description> {
  readonly id: number
}

/** Tensors by their names, as what they are made from: they themselves can't be sent. */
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
