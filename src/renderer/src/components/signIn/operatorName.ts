import { createContext } from 'react'

/** The display name of the operator who has signed in. */
export const OperatorName = createContext('')
