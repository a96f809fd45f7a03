/** How many letters are needed to say anything about a picture. */
const fewestLetters = 4;

/** Two of them are a word or more in Chinese, Japanese and Korean: 换成鸟 asks for a bird. */
const wordSigns = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/gu;

/** Whether a request about a picture, without blanks around it, says too little to be carried out. */
export const isTooShort = (prompt: string): boolean => prompt.replace(wordSigns, '$&$&').length < fewestLetters;
