/** A text that is joined when it is read: on the phone, `+` copies all of it for every piece. */
export class GrowingText {
  private pieces: string[] = [];

  get isEmpty(): boolean {
    return this.pieces.length === 0;
  }

  append(piece: string): void {
    if (piece !== "") this.pieces.push(piece);
  }

  read(): string {
    if (this.pieces.length > 1) this.pieces = [this.pieces.join("")];
    return this.pieces[0] ?? "";
  }
}
