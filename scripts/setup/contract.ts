import { createHash } from 'node:crypto'
import { existsSync, globSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { API, type Symbol as Declared, type Type, TypeFlags } from 'typescript/sync'
import { LONGEST } from '../../src/contract/texts.ts'
import type { Shape, Shapes } from '../../src/main/frame/messages/received.ts'

const SHAPES = 'src/main/frame/messages/shapes.generated.ts'

/**
 * Writes a file that says what each channel takes, so that the main process can check it. If the contract hasn't
 * changed, the file is kept.
 */
export function describeContract(): void {
  const sources = `// From ${fingerprint()}`
  if (existsSync(SHAPES) && readFileSync(SHAPES, 'utf8').startsWith(sources)) return
  const lines = [
    sources,
    "import type { Shapes } from './received.ts'",
    `export const shapes: Shapes = ${JSON.stringify(readContract(resolve('src/contract/index.ts')))}`,
  ]
  // Written under another name first, since another process may be reading the file.
  const written = `${SHAPES}.${process.pid}`
  writeFileSync(written, lines.join('\n'))
  renameSync(written, SHAPES)
}

function fingerprint(): string {
  const hash = createHash('sha256')
  const itself = 'scripts/setup/contract.ts'
  for (const path of [...globSync('src/contract/*.ts').toSorted(), itself]) hash.update(readFileSync(path))
  return hash.digest('hex')
}

export function readContract(contract: string): Shapes {
  const compiler = new API()
  try {
    const lib = ['lib.es2024.d.ts']
    const options = { strict: true, allowImportingTsExtensions: true, noEmit: true, types: [], lib }
    const program = compiler.createProgram([contract], options)
    const { checker } = program.getProject()
    const file = program.getSourceFile(contract)
    const exported = file && checker.getSymbolAtLocation(file)?.getExports()
    const records: Record<string, Shapes['records'][string]> = {}
    const channels = [...(exported?.values() ?? [])]
      .filter(({ name }) => name === 'Requests' || name === 'Reports')
      .flatMap(table => checker.getDeclaredTypeOfSymbol(table).getProperties())
      .map(channel => [channel.name, parametersOf(checker.getTypeOfSymbol(channel))] as const)
    return { channels: Object.fromEntries(channels), records }

    function parametersOf(channel: Type) {
      const [signature] = channel.getCallSignatures()
      return fieldsOf(signature?.getParameters() ?? [])
    }

    function fieldsOf(declared: readonly Declared[]) {
      const fields = declared.map(
        field => [field.name, shapeOf(checker.getTypeOfSymbol(field), longestOf(field))] as const,
      )
      return Object.fromEntries(fields)
    }

    function shapeOf(type: Type, longest: number): Shape {
      const all = type.isUnionType() ? type.getTypes() : [type]
      const types = all.filter(({ flags }) => !(flags & TypeFlags.Nullable))
      return {
        ...(all.some(({ flags }) => flags & TypeFlags.Undefined) && { absent: true }),
        ...(all.some(({ flags }) => flags & TypeFlags.Null) && { empty: true }),
        ...shapeOfAny(types, longest),
      }
    }

    function shapeOfAny(types: readonly Type[], longest: number): Shape {
      if (types.every(type => type.isLiteralType())) {
        return { type: 'oneOf', values: types.map(({ value }) => value) }
      }
      // The types with most fields come first. Otherwise, a record could match one with fewer fields, and lose the
      // others.
      const shapes = types.map(type => shapeOfOne(type, longest)).toSorted((a, b) => sizeOf(b) - sizeOf(a))
      return shapes.length > 1 ? { type: 'either', shapes } : (shapes[0] as Shape)
    }

    function shapeOfOne(type: Type, longest: number): Shape {
      if (type.flags & TypeFlags.AnyOrUnknown) return { type: 'anything' }
      if (type.flags & TypeFlags.StringLike) return { type: 'text', longest }
      if (type.flags & TypeFlags.NumberLike) return { type: 'number' }
      const [index] = type.getIndexInfos()
      if (index && checker.isArrayLikeType(type))
        return { type: 'list', of: shapeOf(index.valueType, longest) }
      const native = nativeName(type)
      if (native) return { type: 'instance', of: native }
      const record = String(type.id)
      if (!records[record]) {
        // Added before its fields are read, since the type can contain itself.
        records[record] = { fields: {} }
        const others = index && shapeOf(index.valueType, longest)
        records[record] = { fields: fieldsOf(type.getProperties()), ...(others && { others }) }
      }
      return { type: 'record', record }
    }

    function sizeOf(shape: Shape): number {
      return shape.type === 'record' ? Object.keys(records[shape.record]?.fields ?? {}).length : 0
    }
  } finally {
    compiler.close()
  }
}

/**
 * The limit for a text. Ids are short. For all others the alias of `string` decides: the type no longer has it, but the
 * declaration of the field does.
 */
function longestOf(field: Declared): number {
  if (/(?:^i|I)ds?$/.test(field.name)) return LONGEST.ShortText
  const written = field.declarations[0]?.resolve()?.getText() ?? ''
  const [alias = 'string'] = /\b(?:ShortText|LongText|MediaText)\b/.exec(written) ?? []
  return LONGEST[alias as keyof typeof LONGEST]
}

/**
 * The name of a class that belongs to the language. Types such as `Partial` are declared in the same files, but aren't
 * classes.
 */
function nativeName(type: Type): string | undefined {
  const declared = type.getSymbol()
  const isNative = declared?.declarations.some(({ path }) => /\/lib\.[\w.]+\.d\.ts$/.test(path))
  return isNative && declared?.name !== '__type' ? declared?.name.replace('Readonly', '') : undefined
}
