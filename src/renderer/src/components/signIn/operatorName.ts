import { createContext } from 'react'

/** The display name of whom the sign-in let in. */
export const OperatorName = createContext('')
