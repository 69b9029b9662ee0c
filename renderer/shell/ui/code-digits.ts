/** What a field for an authenticator's code keeps of what is typed or pasted. */
export const digitsOnly = (text: string) => text.replace(/\D/g, '').slice(0, 6);

export const isCode = (text: string) => text.length === 6;
