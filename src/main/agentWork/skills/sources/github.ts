/*
 * Reads a skill's files from a GitHub repository at one fixed commit. The commit is found first,
 * then the list of all files at it, then the skill's folder within that list, and only then are
 * single files downloaded. Commits and lists are remembered for a few minutes across calls,
 * because the API allows few requests. The contents come from another address than the API.
 */
import type { SkillDetail, SkillFile } from '../../../../contract/index.ts'
import { address } from '../../../frame/addresses/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { getBytes, getJson, HttpError } from '../../../frame/http/index.ts'
import { parseFrontmatter } from '../skillText.ts'
import { keepRecent } from './recent.ts'
import { asPath, checkGuidance, checkSize, computeFileSetHash, contentsOf, TIMEOUT_MS } from './source.ts'

interface TreeEntry {
  readonly path: string
  readonly mode: string
  readonly type: string
  readonly size?: number
}

interface Tree {
  readonly tree?: readonly TreeEntry[]
  readonly truncated?: boolean
}

interface Place {
  readonly repo: string
  readonly commit: string
  readonly signal: AbortSignal | undefined
}

/**
 * Git stores a link as a blob whose contents are just the path that it points to, so the type
 * alone doesn't tell it from a file.
 */
const LINK = '120000'
const MARKER = 'SKILL.md'

/** Reads a skill as it was at a commit, or as it is now. */
export async function readFromGithub(
  id: string,
  atCommit?: string,
  signal?: AbortSignal,
): Promise<SkillDetail> {
  // 'a/b/pdf' gives the repository 'a/b' and the slug 'pdf'. The slug takes all the rest,
  // including further slashes.
  const [, repo, slug] = /^([^/]+\/[^/]+)\/(.+)$/.exec(id) ?? []
  if (!repo || !slug) throw new ExplainedError(`Cannot fetch files for non-GitHub skill id '${id}'.`)
  // Settled once for the whole reading, so that the list and the files belong together even if
  // somebody pushes in between.
  const commit = atCommit ?? (await newestCommit(repo, signal))
  const place = { repo, commit, signal }
  const { tree, truncated } = await listTree(place)
  const folder = await findFolder(place, tree, slug)
  // Compared with null, since an empty string is a valid result: the skill is then the whole
  // repository, and each path in it begins with the folder.
  if (folder === null) {
    throw new ExplainedError(
      `No SKILL.md found for slug '${slug}' in ${repo}@${commit}.`,
      `There is no skill “${slug}” in ${repo} on GitHub any more.`,
    )
  }

  const entries = tree.filter(({ path, type }) => type !== 'tree' && path.startsWith(folder))
  const isFile = ({ type, mode }: TreeEntry) => type === 'blob' && mode !== LINK
  const blobs = entries.filter(isFile)
  // The sizes come from the list, so a skill that is too large is refused before anything of it is
  // downloaded.
  checkSize(
    slug,
    blobs.map(({ size = 0 }) => size),
  )
  const files: SkillFile[] = []
  for (const { path } of blobs) {
    files.push({ path: path.slice(folder.length), contents: contentsOf(await readRaw(place, path)) })
  }
  checkGuidance(slug, files)
  // What is neither installed nor a folder, such as a link or a submodule, is reported to the user
  // by its path.
  const left = entries.filter(entry => !isFile(entry)).map(({ path }) => path.slice(folder.length))
  return {
    id,
    slug,
    source: repo,
    files,
    missing: missing(left, truncated),
    hash: computeFileSetHash(files),
    fetchedVia: `github-raw:${repo}@${commit.slice(0, 12)}/${folder.replace(/\/$/, '')}`,
    pinnedCommit: commit,
    catalogHashComparison: 'unavailable:catalogue-detail-needs-sign-in',
  }
}

const commits = keepRecent<string>()
const trees = keepRecent<{ readonly tree: readonly TreeEntry[]; readonly truncated?: boolean }>()

/**
 * The newest commit of a repository. GitHub takes few requests from somebody without an account, so one answer serves
 * all skills of a repository.
 */
const newestCommit = (repo: string, signal?: AbortSignal): Promise<string> =>
  commits(repo, async () => {
    const { default_branch: branch = 'main' } = await ask<{ default_branch?: string }>(repo, '', signal)
    const { sha } = await ask<{ sha?: string }>(repo, `/commits/${asPath(branch)}`, signal)
    if (sha) return sha
    throw new ExplainedError(`Could not resolve ${repo}@${branch} to a commit — GitHub API rate limit?`)
  })

const listTree = ({ repo, commit, signal }: Place) =>
  trees(`${repo}@${commit}`, async () => {
    const path = `/git/trees/${encodeURIComponent(commit)}?recursive=1`
    const { tree, truncated } = await ask<Tree>(repo, path, signal)
    // Failing inside the callback keeps an answer without a list from being remembered.
    if (tree) return { tree, truncated }
    throw new ExplainedError(`Could not list ${repo}@${commit} — GitHub API rate limit or missing repo.`)
  })

async function ask<T>(repo: string, path: string, signal?: AbortSignal): Promise<T> {
  try {
    return await getJson<T>(`${address('github')}/repos/${asPath(repo)}${path}`, {
      service: 'GitHub',
      timeoutMs: TIMEOUT_MS,
      signal,
    })
  } catch (error) {
    if (!(error instanceof HttpError)) throw error
    const { status, body, message } = error
    if (status === 404) throw new ExplainedError(message, `${repo} isn’t on GitHub any more, or is private.`)
    // The limit is recognised by the text of the answer, not by its status. Other failures are
    // passed on unchanged.
    if (!/rate limit/i.test(body)) throw error
    throw new ExplainedError(
      message,
      'GitHub answers 60 such requests an hour, and these are used up. Try again in an hour.',
    )
  }
}

const readRaw = ({ repo, commit, signal }: Place, path: string): Promise<Uint8Array> =>
  getBytes(`${address('github-files')}/${asPath(`${repo}/${commit}/${path}`)}`, {
    service: 'GitHub',
    timeoutMs: TIMEOUT_MS,
    signal,
  })

/**
 * The folder of a skill. Repositories can also have copies for other programs, some of them old, so the usual places
 * are tried first.
 */
async function findFolder(place: Place, tree: readonly TreeEntry[], slug: string): Promise<string | null> {
  // The added slash lets a SKILL.md at the root match, but not a file such as 'OLD-SKILL.md'.
  // 'skills/pdf/SKILL.md' gives 'skills/pdf/', and the root gives an empty string.
  const folders = tree.flatMap(({ path, mode }) =>
    mode !== LINK && `/${path}`.endsWith(`/${MARKER}`) ? path.slice(0, -MARKER.length) : [],
  )
  const usual = [`${slug}/`, `skills/${slug}/`].find(folder => folders.includes(folder))
  if (usual) return usual
  // The root is tried before deeper folders, but only if its name fits. Otherwise any slug would
  // be answered with the whole repository.
  if (folders.includes('') && (await isWholeRepository(place, slug))) return ''
  return folders.find(folder => folder.endsWith(`/${slug}/`)) ?? null
}

async function isWholeRepository(place: Place, slug: string): Promise<boolean> {
  const text = new TextDecoder().decode(await readRaw(place, MARKER))
  const name = parseFrontmatter(text).name ?? place.repo.replace(/.*\//, '')
  // A name such as 'PDF Forms' is compared as 'pdf-forms'. Without a name in the header, the
  // repository's own name counts.
  return name.toLowerCase().replace(/[^a-z0-9]+/g, '-') === slug.toLowerCase()
}

function missing(links: readonly string[], truncated = false): string | undefined {
  const parts = [
    links.length > 0 && `These are only links, and aren’t installed with it: ${links.join(', ')}.`,
    truncated && 'GitHub lists only a part of this large repository, so files may be missing.',
  ]
  // With nothing to report the joined text is empty, and becomes undefined.
  return parts.filter(Boolean).join(' ') || undefined
}
