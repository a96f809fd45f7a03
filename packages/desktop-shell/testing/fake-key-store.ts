import { fakeProgram } from './fake-program.js';

/** Keeps what it is told to store in the file `entry` beside itself, as the real one keeps it in the key store. */
const secretTool = `
  entry="$(dirname "$0")/entry"
  case "$1" in
    store) cat > "$entry" ;;
    lookup) [ -f "$entry" ] && cat "$entry" ;;
    search) [ ! -f "$entry" ] || echo "[/1]" ;;
  esac`;

/** Takes the place of the user's key store until `vi.unstubAllEnvs()`. Returns its folder. */
export const fakeKeyStore = (): string => fakeProgram('secret-tool', secretTool);
