const SECRET_NAME_ALIASES = new Set(['connstr', 'connectionstring', 'connectionstr', 'dsn']);

const SECRET_WORD = /^(?:key|secret|token|password|passwd|pwd|passphrase|credential|cred|auth|cookie)s?$/i;
const AUTHOR_WORD = /^author(?:s|ship)?$/i;

/** Say which variant of a value is meant, not what it is. */
const VALUE_SUFFIX_WORDS = 'value|primary|secondary';
const VARIANT_WORDS = [
  'v|ver|version',
  'dev|development|prod|production|stage|staging|test|testing|local|sandbox|qa',
  'pem|der|jwk|plaintext|plain|base|raw|enc|encoded|encrypted|hex|hash|json|str|string',
].join('|');
const SUFFIX_WORD = new RegExp(`^(?:${VALUE_SUFFIX_WORDS}|${VARIANT_WORDS})$`, 'i');
const FUSED_TRAILING_MARKER = new RegExp(`(?:${VARIANT_WORDS})$`, 'i');

/** Credential words that stay one behind any other letters: "authtoken", "dbpassword". */
const UNAMBIGUOUS_SUFFIX = /.(?:secrets?|tokens?|password|credentials?)$/i;
/** A qualifier written together with a credential word: "apikey", "clientsecret". */
const QUALIFIED_RUN = new RegExp(
  [
    '^(?:api|access|auth|private|client|app|bearer|refresh|session|service|encryption|signing|master|admin',
    '|user|vendor|consumer|subscription|account|tenant)',
    '(?:keys?|secrets?|tokens?|password|passwd|pwd|credentials?|creds?)$',
  ].join(''),
  'i',
);

const WORD_BREAK = /(?<=[a-z\d])(?=[A-Z])|(?<=[A-Za-z])(?=\d)|(?<=\d)(?=[A-Za-z])/;
/** Also parts an acronym from the capitalised word behind it: "JWTKey". */
const WORD_OR_ACRONYM_BREAK = new RegExp(`${WORD_BREAK.source}|(?<=[A-Z])(?=[A-Z][a-z])`);

/** Whether a variable, flag or setting of this name likely holds a credential. */
export function isSecretShapedName(name: string): boolean {
  if (SECRET_NAME_ALIASES.has(name.replace(/[^a-z\d]/gi, '').toLowerCase())) return true;
  const parts = name.split(/[^a-z\d]+/i).filter(part => part !== '');
  if (parts.some(part => part.toLowerCase() === 'authorization')) return true;
  return [WORD_BREAK, WORD_OR_ACRONYM_BREAK].some(wordBreak =>
    headsOnCredential(parts.flatMap(part => part.split(wordBreak))),
  );
}

/** The head is the last word that says what the value is. "Key" alone, of whatever variant, says too little. */
function headsOnCredential(words: readonly string[]): boolean {
  let last = words.length - 1;
  while (last > 0 && isVariantWord(words[last] ?? '')) last--;
  const head = words[last] ?? '';
  if ((last === 0 && /^keys?$/i.test(head)) || AUTHOR_WORD.test(head)) return false;
  return (
    SECRET_WORD.test(head) ||
    isFusedCredential(head) ||
    isFusedCredential(head.replace(FUSED_TRAILING_MARKER, ''))
  );
}

function isVariantWord(word: string): boolean {
  return /^\d+$/.test(word) || SUFFIX_WORD.test(word);
}

function isFusedCredential(word: string): boolean {
  return UNAMBIGUOUS_SUFFIX.test(word) || QUALIFIED_RUN.test(word);
}
