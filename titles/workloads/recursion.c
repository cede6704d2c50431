// Little but calls and returns: a search tree, and the queens on a small board.
#include "workloads.h"

typedef struct Node {
    struct Node* children[2];
    u32 key;
} Node;

static Node nodes[64];

static NOINLINE Node* insert(Node* tree, Node* node) {
    if (tree == NULL) return node;
    Node** child = &tree->children[node->key > tree->key];
    *child = insert(*child, node);
    return tree;
}

static NOINLINE u32 fold(const Node* tree, u32 sum) {
    return tree ? fold(tree->children[1], mix(fold(tree->children[0], sum), tree->key)) : sum;
}

static NOINLINE u32 place_queens(u32 free_columns, u32 left, u32 right) {
    u32 solutions = free_columns == 0;
    for (u32 open = free_columns & ~(left | right); open != 0; open &= open - 1) {
        const u32 column = open & -open;
        solutions += place_queens(free_columns - column, (left | column) << 1, (right | column) >> 1);
    }
    return solutions;
}

u32 OWN(recursion)(u32 seed) {
    Node* tree = NULL;
    for (u32 i = 0; i < COUNT_OF(nodes); ++i) {
        nodes[i] = (Node){{NULL, NULL}, next_random(&seed)};
        tree = insert(tree, &nodes[i]);
    }
    return fold(tree, place_queens(0x3F, seed >> 31, 0));
}
