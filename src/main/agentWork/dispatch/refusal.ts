const CANNOT = "i (cannot|can't)"
const REFUSAL = new RegExp(
  `^(${CANNOT}|i'm unable|i am unable|i don't have the ability|i lack|i'm not able to|i am not able to|(unfortunately|as an ai),? ${CANNOT})`,
)

/** Whether a model's answer begins by declining the work. Such an answer isn't remembered. */
export const isRefusalResponse = (text: string): boolean =>
  REFUSAL.test(text.slice(0, 300).trimStart().toLowerCase())
