/** Makes a vendor's client, which would also send the headers and keys that other programs left in the environment. */
export function withoutEnvironment<Client>(make: () => Client): Client {
  const { env } = process
  process.env = {}
  try {
    return make()
  } finally {
    process.env = env
  }
}
