/** Where the local backend listens unless it is told otherwise, and where the program looks for it. */
export const LOCAL_BACKEND_PORT = 54380;
export const LOCAL_BACKEND_URL = `http://127.0.0.1:${LOCAL_BACKEND_PORT}`;

/** The page that the local backend opens with. */
export const LOCAL_BACKEND_MAILS = '/mails';
const ANSWER_LIMIT_MS = 30_000;

/** Whether it is a local backend that answers at the address, and not some other program. */
export const isLocalBackend = (url: string): Promise<boolean> =>
  fetch(url, { redirect: 'manual', signal: AbortSignal.timeout(ANSWER_LIMIT_MS) }).then(
    ({ headers }) => headers.get('location') === LOCAL_BACKEND_MAILS,
    () => false,
  );

/**
 * The local backend's public key. It opens nothing by itself: it only has the form of a hosted backend's key, a
 * token of three segments, which the backend's client library expects.
 */
export const LOCAL_BACKEND_ANON_KEY = [
  JSON.stringify({ alg: 'none', typ: 'JWT' }),
  JSON.stringify({ iss: 'workmosaic-local', role: 'anon' }),
  'local',
]
  .map((segment) => btoa(segment).replaceAll('=', ''))
  .join('.');

/** Under this path the local backend plays the ticket sources, each in a folder of its id. */
export const PLAYED_VENDORS_PATH = '/vendors';

/** The app that the played code host knows. In place of a secret it takes the public key, which guards nothing. */
export const PLAYED_CODE_HOST_APP = {
  slug: 'workmosaic',
  clientId: 'played',
  clientSecret: LOCAL_BACKEND_ANON_KEY,
};
