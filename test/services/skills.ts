/*
 * Answers like the public skill catalogue, the GitHub API and GitHub's file host, from three local
 * servers that share one state in memory. A test adds to `listed` and `audits` and calls `push`,
 * and the next request already sees it, since the servers look everything up when they are asked.
 * Commits lead from one server to the next: the API turns `trunk` into a hash, and the file server
 * finds files only by such a hash. `asked` collects the paths requested from each server, and
 * `now` overrides the catalogue.
 */
import { createHash } from 'node:crypto'
import type { AddressName } from '../../src/main/frame/addresses/index.ts'
import { serve } from './serve.ts'

/** The content of a file, or the path to which a link leads. */
export type Content = string | Uint8Array | { readonly link: string }

interface Commit {
  readonly files: Readonly<Record<string, Content>>
  readonly truncated?: boolean
}

interface Listed {
  readonly id: string
  readonly name?: string
  readonly installs?: number
}

/** How many requests GitHub accepts each hour without an account. */
const HOURLY = 60

/** The public skill catalogue, and GitHub with the repositories of its skills. */
export async function startSkills() {
  // Commits by repository and then by hash. A `Map` keeps the order of insertion, so the last key
  // is the newest commit.
  const repositories = new Map<string, Map<string, Commit>>()
  const listed: Listed[] = []
  const audits = new Map<string, readonly object[]>()
  const asked = { catalogue: [] as string[], github: [] as string[], files: [] as string[] }
  /** Answers in place of the catalogue's own. */
  const now: { catalogue?: () => Response | Promise<Response>; audits?: () => Response } = {}
  let left = HOURLY

  const catalogue = await serve(({ url }) => {
    const { pathname, search, searchParams } = new URL(url)
    asked.catalogue.push(pathname + search)
    if (now.catalogue) return now.catalogue()
    if (pathname === '/api/search') return find(searchParams.get('q') ?? '')
    if (now.audits) return now.audits()
    const found = audits.get(pathname.replace('/api/v1/skills/audit/', ''))
    return found ? Response.json({ audits: found }) : Response.json({ error: 'not_found' }, { status: 404 })
  })

  function find(query: string): Response {
    if (query.length < 2)
      return Response.json({ error: 'Query must be at least 2 characters' }, { status: 400 })
    const words = query.toLowerCase().split(' ')
    const skills = listed
      .filter(({ id }) => words.every(word => id.includes(word)))
      .map(({ id, name, installs = 1 }) => {
        // `acme/tools/pdf/fill` gives the source `acme/tools` and the skill id `pdf/fill`.
        const [owner, repo, ...slug] = id.split('/')
        const skillId = slug.join('/')
        return { id, skillId, name: name ?? skillId, installs, source: `${owner}/${repo}` }
      })
    return Response.json({ skills, count: skills.length })
  }

  const github = await serve(({ url, headers }) => {
    const path = decodeURIComponent(new URL(url).pathname)
    asked.github.push(path)
    // Refused before the counting below, so such a request uses up nothing of the hourly
    // allowance.
    if (!headers.get('user-agent'))
      return new Response('Request forbidden by administrative rules.', { status: 403 })
    // After `allow(1)`, one request finds 1 and passes, and the next finds 0 and is refused.
    // Requests for unknown repositories count too.
    if (left-- <= 0) return refused(403, 'API rate limit exceeded for 203.0.113.7.')
    const [, repo = '', rest = ''] = /^\/repos\/([^/]+\/[^/]+)(.*)$/.exec(path) ?? []
    const commits = repositories.get(repo)
    if (!commits) return refused(404, 'Not Found')
    if (!rest) return Response.json({ full_name: repo, default_branch: 'trunk' })
    // `/repos/acme/tools/git/trees/trunk` arrives here as the rest `/git/trees/trunk`, and gives
    // the kind `git/trees` and the ref `trunk`. A rest of another form leaves the ref empty, finds
    // no commit and ends in 404.
    const [, kind, ref = ''] = /^\/(commits|git\/trees)\/(.+)$/.exec(rest) ?? []
    const sha = ref === 'trunk' ? [...commits.keys()].at(-1) : ref
    const commit = commits.get(sha ?? '')
    if (!commit)
      return kind === 'commits' ? refused(422, `No commit found for SHA: ${ref}`) : refused(404, 'Not Found')
    return Response.json(kind === 'commits' ? { sha, files: [] } : { sha, ...treeOf(commit) })
  })

  const files = await serve(({ url }) => {
    const path = decodeURIComponent(new URL(url).pathname)
    asked.files.push(path)
    const [, repo = '', sha = '', name = ''] = /^\/([^/]+\/[^/]+)\/([^/]+)\/(.+)$/.exec(path) ?? []
    const content = repositories.get(repo)?.get(sha)?.files[name]
    if (content === undefined) return new Response('404: Not Found', { status: 404 })
    return new Response(bytesOf(content))
  })

  return {
    listed,
    audits,
    asked,
    now,
    /** Replaces the files of a repository, and answers the new commit. */
    push(repo: string, content: Commit['files'], truncated = false): string {
      const commits = repositories.get(repo) ?? new Map<string, Commit>()
      // The number of commits so far goes into the hash, so pushing the same files again still
      // makes a new commit, and the hashes are the same in each run.
      const sha = createHash('sha1').update(`${repo}${commits.size}`).digest('hex')
      repositories.set(repo, commits.set(sha, { files: content, truncated }))
      return sha
    },
    /** Sets how many more requests GitHub accepts in this hour. */
    allow(requests = HOURLY): void {
      left = requests
    },
    addresses: {
      'skill-catalogue': catalogue,
      github,
      'github-files': files,
    } satisfies Partial<Record<AddressName, string>>,
  }
}

/** The bytes of a file. In Git, those of a link are the path to which it leads. */
const bytesOf = (content: Content): Buffer<ArrayBuffer> =>
  Buffer.from(typeof content === 'object' && 'link' in content ? content.link : content)

/**
 * Git's tree has entries for folders too, so these are derived from the paths: `a/b/c.md` gives
 * `a` and `a/b`, and the set drops repeated ones. `truncated` is only reported; the list itself
 * stays complete.
 */
function treeOf({ files, truncated = false }: Commit) {
  const folders = Object.keys(files).flatMap(path =>
    path
      .split('/')
      .slice(0, -1)
      .map((_name, depth, names) => names.slice(0, depth + 1).join('/')),
  )
  return {
    truncated,
    tree: [
      ...[...new Set(folders)].map(path => ({ path, mode: '040000', type: 'tree' })),
      ...Object.entries(files).map(([path, content]) => ({
        path,
        mode: typeof content === 'object' && 'link' in content ? '120000' : '100644',
        type: 'blob',
        size: bytesOf(content).length,
      })),
    ],
  }
}

const refused = (status: number, message: string) =>
  Response.json(
    { message, documentation_url: 'https://docs.github.com/rest', status: `${status}` },
    { status },
  )
