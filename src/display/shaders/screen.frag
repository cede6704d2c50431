void main() {
    color = vec4(filtered(screen), 1.0);
}
